import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { range } from 'es-toolkit/math'
import { chapterParagraphTexts } from '#app/lib/speech/segment-chapter.ts'
import { splitSentences } from '#app/lib/speech/sentences.ts'
import { openFolders } from '#host/folders.ts'
import { RECOGNITION_MODEL } from '#host/recognition/model.ts'
import { installModel } from '#host/speech/models.ts'
import { VOICE_PACKAGES } from '#host/speech/neural/catalog.ts'
import { createSpeechProcess } from '#host/speech/speech-process.ts'
import { startModelHub } from '../test/servers/model-hub.ts'
import { type Area, medianOf, MODELS } from './measure.ts'
import { scratchFolder } from './real-screens.ts'

const WHISPER = join(MODELS, 'sherpa-onnx-whisper-base.tar.xz')
const VOICE = join(MODELS, 'en_US-joe-medium')
const NOVEL = join(MODELS, '../samples/moby-dick.epub')
const CHAPTER = 'OPS/chapter_001.xhtml'

/** Returns the chapter as audio, read by a neural voice, and the times at which its sentences begin. */
async function record(markup: string) {
  const [voice] = VOICE_PACKAGES
  await installModel(voice!)
  const texts = chapterParagraphTexts(markup).flatMap((paragraph) =>
    splitSentences(paragraph, 'en').map(({ start, end }) => paragraph.slice(start, end).trim()),
  )
  const narrator = createSpeechProcess()
  const sentences = texts.map((text, at) => ({ id: `${at}`, text }))
  const { mp3, duration, times } = await narrator.run('record', { sentences, voiceId: voice!.voices[0]!.id })
  narrator.stop()
  return { mp3, duration, starts: new Map(times.map(({ start }, at) => [texts[at]!, start])) }
}

/** Measures the transcription of an audiobook with the real model, and the alignment of its ebook. */
export const transcription: Area = async function* () {
  if (![WHISPER, VOICE, NOVEL].every(existsSync))
    return console.log(`There is no speech model in ${MODELS}: transcription is not measured`)
  using scratch = scratchFolder()
  openFolders(scratch.file('data'))
  const [model, ebook, book] = ['model', 'data/documents/ebook', 'data/documents/audiobook'].map(scratch.file)
  for (const folder of [model!, ebook!, book!]) mkdirSync(folder, { recursive: true })
  execFileSync('tar', ['xJf', WHISPER, '-C', model!, '--strip-components=1'])
  execFileSync('unzip', ['-q', NOVEL, '-d', ebook!])
  const served = [
    ...RECOGNITION_MODEL.files.map(({ path }) => [path, model!]),
    ...VOICE_PACKAGES[0]!.files.map(({ path }) => [path, VOICE]),
  ]
  const hub = await startModelHub(
    Object.fromEntries(served.map(([path, folder]) => [path, readFileSync(join(folder!, basename(path!)))])),
  )
  const { mp3, duration, starts } = await record(readFileSync(join(ebook!, CHAPTER), 'utf8'))
  writeFileSync(join(book!, 'one.mp3'), mp3)

  // Its modules need the folders when they are loaded
  const { downloadSpeechModel, ensureRange, transcribeBook } = await import('#host/services/recognition.ts')
  await downloadSpeechModel()
  await hub.stop()
  const uriOf = (path: string) => pathToFileURL(path).href
  const track = { audioPath: uriOf(join(book!, 'one.mp3')), trackKey: 'one.mp3', duration }
  const files = { mapPath: uriOf(join(book!, 'words.jsonl')), audioBookUuid: 'audiobook' }
  const from = performance.now()
  const { outcome } = await transcribeBook({ ...files, tracks: [track], origin: 'user', expiresAt: Infinity })
  if (outcome !== 'finished') throw new Error(`The transcription ${outcome}`)
  const measured = (performance.now() - from) / 1000
  yield {
    name: 'an audiobook transcribed, of its length',
    measured,
    yardstick: duration,
    atMost: 0.1,
    unit: 's',
  }

  const request = {
    ...files,
    ...track,
    trackDuration: duration,
    ebookDir: uriOf(ebook!),
    ebookBookUuid: 'ebook',
    relativeUrl: 'one.mp3',
    maxChunks: 1,
  }
  const placed = new Map<string, number>()
  for (const minute of range(Math.ceil(duration / 60))) {
    const { clips } = await ensureRange({ ...request, from: minute * 60, to: minute * 60 + 60 })
    for (const { start, locator } of clips) placed.set(locator!.text!.highlight!, start)
  }
  const isRight = ([text, start]: [string, number]) => Math.abs(placed.get(text)! - start) < 1
  const wrong = [...starts].filter((one) => !isRight(one)).length
  yield {
    name: 'sentences of its ebook not within a second',
    measured: (100 * wrong) / starts.size,
    atMost: 5,
    unit: '%',
  }

  // The listener jumps within a book that hasn't been transcribed
  const mapPath = uriOf(scratch.file('data/documents/jump/words.jsonl'))
  const jumped = await medianOf(5, (time) =>
    ensureRange({
      ...request,
      mapPath,
      from: time * 120,
      to: time * 120 + 60,
      at: time * 120 + 30,
      urgent: true,
    }),
  )
  yield { name: 'a jump in an audiobook → its sentence', measured: jumped / 1000, atMost: 3, unit: 's' }
}
