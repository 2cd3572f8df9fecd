/*
 * Measures how fast an audiobook is transcribed and how well the sentences of its ebook are lit
 * along with it. The recording is made here: a neural voice reads a chapter of Moby Dick and
 * reports when it says each sentence, and those times are what the alignment is checked against.
 * The models come from files on disk, through a local hub. The order matters: folders first, then
 * the hub, the recording, and only then the import of the recognition service.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { range } from 'es-toolkit/math'
import type { Clip } from '#app/lib/publication/manifests.ts'
import { chapterParagraphTexts } from '#app/lib/speech/segment-chapter.ts'
import { splitSentences } from '#app/lib/speech/sentences.ts'
import { spokenClip } from '#app/platform/player/places.ts'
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

/** What narrators say before, between and after the chapters of a book. */
const CREDITS = [
  'This is a recording of Moby Dick, or, The Whale, by Herman Melville. It was read by Joe. We hope that you enjoy it.',
  'You are listening to a free audiobook. Visit our website for more of them, or to read for us yourself. Now on with the story.',
  'This was the first chapter of Moby Dick, by Herman Melville. Thank you for listening. The recording is in the public domain.',
]
/**
 * Trimmed, because the sentences are later compared with the lit text for exact equality.
 */
const sentencesOf = (text: string) =>
  splitSentences(text, 'en').map(({ start, end }) => text.slice(start, end).trim())

/**
 * Returns the chapter as audio, read by a neural voice, with credits and without two of its paragraphs; and when each of
 * its sentences is said.
 */
async function record(markup: string) {
  const [voice] = VOICE_PACKAGES
  await installModel(voice!)
  const paragraphs = chapterParagraphTexts(markup)
  // Paragraphs 4 and `middle` are left out: of 20, those at 4 and 10 aren't read. The ebook thus
  // has text that the audio lacks, and the credits are audio that the ebook lacks.
  const middle = paragraphs.length >> 1
  const [opening, between, closing] = CREDITS
  const read = [opening!, ...paragraphs.slice(0, 4), ...paragraphs.slice(5, middle)]
  read.push(between!, ...paragraphs.slice(middle + 1), closing!)
  const texts = read.flatMap(sentencesOf)
  const narrator = createSpeechProcess()
  const sentences = texts.map((text, at) => ({ id: `${at}`, text }))
  const { mp3, duration, times } = await narrator.run('record', { sentences, voiceId: voice!.voices[0]!.id })
  narrator.stop()
  // The credits are removed only after each time has been paired with its text by position, since
  // removing them earlier would shift the pairs. They are excluded because the ebook can't light
  // them.
  const credits = CREDITS.flatMap(sentencesOf)
  const said = times.map((time, at) => ({ ...time, text: texts[at]! }))
  return { mp3, duration, said: said.filter(({ text }) => !credits.includes(text)) }
}

/** Measures the transcription of an audiobook with the real model, and the alignment of its ebook. */
export const transcription: Area = async function* () {
  // Ends the generator without a measurement, so that a machine without the models can still run
  // the other areas.
  if (![WHISPER, VOICE, NOVEL].every(existsSync))
    return console.log(`There is no speech model in ${MODELS}: transcription is not measured`)
  using scratch = scratchFolder()
  openFolders(scratch.file('data'))
  const [model, ebook, book] = ['model', 'data/documents/ebook', 'data/documents/audiobook'].map(scratch.file)
  for (const folder of [model!, ebook!, book!]) mkdirSync(folder, { recursive: true })
  // The archive's top folder is dropped, so that the files lie directly in `model`, where the hub
  // looks for them.
  execFileSync('tar', ['xJf', WHISPER, '-C', model!, '--strip-components=1'])
  execFileSync('unzip', ['-q', NOVEL, '-d', ebook!])
  // Pairs the path under which the hub serves a file with the folder it is read from. Only the
  // last part of the path is used on disk.
  const served = [
    ...RECOGNITION_MODEL.files.map(({ path }) => [path, model!]),
    ...VOICE_PACKAGES[0]!.files.map(({ path }) => [path, VOICE]),
  ]
  const hub = await startModelHub(
    Object.fromEntries(served.map(([path, folder]) => [path, readFileSync(join(folder!, basename(path!)))])),
  )
  const { mp3, duration, said } = await record(readFileSync(join(ebook!, CHAPTER), 'utf8'))
  writeFileSync(join(book!, 'one.mp3'), mp3)

  // Its modules need the folders when they are loaded
  const { downloadSpeechModel, ensureRange, transcribeBook } = await import('#host/services/recognition.ts')
  // The download is finished before the clock starts, so the result is recognition alone.
  await downloadSpeechModel()
  await hub.stop()
  const uriOf = (path: string) => pathToFileURL(path).href
  const track = { audioPath: uriOf(join(book!, 'one.mp3')), trackKey: 'one.mp3', duration }
  const files = { mapPath: uriOf(join(book!, 'words.jsonl')), audioBookUuid: 'audiobook' }
  const from = performance.now()
  const { outcome } = await transcribeBook({ ...files, tracks: [track], origin: 'user', expiresAt: Infinity })
  // A transcription that stopped early would look fast, so any other outcome ends the benchmark.
  if (outcome !== 'finished') throw new Error(`The transcription ${outcome}`)
  // In seconds, like the yardstick: 600 seconds of audio transcribed in 45 give 0.075 ×. With a
  // yardstick, the result isn't scaled by the machine's speed.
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
  const clips: Clip[] = []
  // Rounded up so that the last part of a minute is covered: 150 seconds are asked for as 0–60,
  // 60–120 and 120–180.
  for (const minute of range(Math.ceil(duration / 60)))
    clips.push(...(await ensureRange({ ...request, from: minute * 60, to: minute * 60 + 60 })).clips)
  // The player replaces a sentence that begins at the same second
  const known = [...new Map(clips.map((clip) => [clip.start, clip])).values()].toSorted(
    (a, b) => a.start - b.start,
  )
  const litAt = (second: number) => spokenClip(known, second)?.locator?.text?.highlight
  // Looks at eleven moments, from the sentence's start to one second later in tenths. One at which
  // exactly this text is lit is enough.
  const isLate = ({ text, start }: (typeof said)[number]) =>
    !range(0, 11).some((tenth) => litAt(start + tenth / 10) === text)
  yield {
    name: 'sentences of its ebook not lit within a second',
    measured: (100 * said.filter(isLate).length) / said.length,
    atMost: 5,
    unit: '%',
  }
  // Nothing lit is never wrong. A lit sentence has a second of tolerance on both sides: one said
  // from 10 to 14 may be lit between 9 and 15. During the credits, which aren't in `said`, a lit
  // sentence counts as wrong outside that tolerance.
  const isWrong = (second: number) => {
    const lit = litAt(second)
    return (
      !!lit && !said.some(({ text, start, end }) => text === lit && second > start - 1 && second < end + 1)
    )
  }
  // Each wrong sample stands for a tenth of a second, so 7 of them make 0.7 s.
  yield {
    name: 'a sentence lit that isn’t said',
    measured: range(0, duration * 10).filter((tenth) => isWrong(tenth / 10)).length / 10,
    atMost: 0,
    unit: 's',
  }

  // The listener jumps within a book that hasn't been transcribed
  const mapPath = uriOf(scratch.file('data/documents/jump/words.jsonl'))
  // The map's new path keeps the earlier transcription from answering. Each `time` asks for a
  // different minute, with a minute between them: 2 means 240 to 300, with `at` in the middle at
  // 270.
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
  // Given in seconds without a yardstick, so the limit of 3 holds as it is, also on a slow
  // machine.
  yield { name: 'a jump in an audiobook → its sentence', measured: jumped / 1000, atMost: 3, unit: 's' }
}
