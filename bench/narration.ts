/*
 * Times speech in the built app, from the press on play to the first word, through the silences
 * between sounds, to the recording of a whole book, and compares `LoudnessMeter` with ffmpeg. The
 * exported area packs two books and passes each to its own generator, first with the built-in
 * voice and then with the neural one if its model is on the disk. Each of these runs opens a new
 * app, so a voice is cold at its first press. The loudness comes last and is left out when ffmpeg
 * is missing.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { existsSync, globSync, readFileSync, statSync } from 'node:fs'
import { basename, join } from 'node:path'
import { sumBy } from 'es-toolkit/math'
import type { Browser, Page } from 'playwright-core'
import { LoudnessMeter } from '#app/lib/music/loudness-meter.ts'
import { VOICE_PACKAGES } from '#host/speech/neural/catalog.ts'
import { epub, packTo } from '../test/epub.ts'
import { startModelHub } from '../test/servers/model-hub.ts'
import { openBuiltApp } from './built-app.ts'
import { type Area, median, MODELS } from './measure.ts'
import { button, importByPicker, scratchFolder, timePageTurn } from './real-screens.ts'

/** The time that a person needs from the selection's menu to the press on "Play". */
const REACH_MS = 600

/**
 * The limits differ by voice, and `readAloud` and `generate` put them into `atMost`, so a new
 * voice needs only another value of this type.
 */
type Voice = {
  /** The name in the measurements. */
  name: string
  /**
   * Selects the voice in a newly opened app, before a book is imported. Without it, the app's
   * preset voice speaks.
   */
  choose?: (app: Awaited<ReturnType<typeof openBuiltApp>>) => Promise<void>
  /** The time until the first word, when the voice must be loaded first. */
  coldMs: number
  /** The size of its recordings. */
  bytesPerSecond: number
  /** The time for a recording, as a multiple of its length. */
  recordingTime: number
}
/**
 * With these numbers, 240,000 bytes of recordings count as 60 seconds of speech, which may take 6
 * seconds to make.
 */
const BUILT_IN: Voice = { name: 'built-in voice', coldMs: 500, bytesPerSecond: 4000, recordingTime: 0.1 }
const NEURAL: Voice = {
  name: 'neural voice',
  async choose({ page, host }) {
    await page.goto(`${host.origin}/home/settings/narration`)
    await page.getByRole('radio', { name: 'Piper' }).click()
    await button(page, 'Joe').click()
    // The download must be over here, or it would count towards the cold start.
    await page.getByText(/^Downloaded/).waitFor()
    await page.goto(`${host.origin}/home`)
  },
  coldMs: 2500,
  bytesPerSecond: 6000,
  recordingTime: 0.117,
}

/**
 * `playFromHere` finds its starting point by the id `word`, so each chapter that it may start in
 * needs this element.
 */
const OPENING =
  'The <em id="word">tide</em> went out past the old stone pier that morning, and the boats lay on their sides in the mud until evening brought the water back.'
const PROSE =
  '<p>“The tide will turn before the bells ring,” said Mara, who had carried the brass compass all winter. Nobody answered. It was much the same in the next village, where the lamps went out early and the nets hung dry.</p>'

/** The start and end in seconds of the audio clock, without silence. */
type Spoken = { from: number; to: number }

/** Records every sound, and the time from the last press to the first one. */
const listen = (page: Page) =>
  page.evaluateHandle(() => {
    // The page's listeners keep writing to this one object. It may be changed through the handle,
    // but not replaced.
    const heard = { pressedAt: 0, firstWordMs: 0, sounds: Array<Spoken>() }
    // Listens in the capture phase, so the press is noted even if the app stops the event.
    // `timeStamp` runs on the same clock as `performance.now()`.
    addEventListener('pointerdown', ({ timeStamp }) => (heard.pressedAt = timeStamp), true)
    const { prototype } = AudioBufferSourceNode
    // Replaces the method for all sources of this document. A full page load would undo it, so
    // `readAloud` calls it when the book is already opening.
    prototype.start = new Proxy(Reflect.get(prototype, 'start'), {
      apply(start, source: AudioBufferSourceNode, given) {
        Reflect.apply(start, source, given)
        const { context } = source
        const { currentTime } = context
        const samples = source.buffer!.getChannelData(0)
        // Finds the first and last sample that can be heard, so silence inside a recording counts
        // as silence too. If the first is number 2400 at 24,000 Hz, the word begins 0.1 s after
        // `currentTime`. This holds for sounds that start at once.
        const [from = 0, to = 0] = [
          samples.findIndex((sample) => Math.abs(sample) > 0.01),
          samples.findLastIndex((sample) => Math.abs(sample) > 0.01),
        ].map((index) => currentTime + index / source.buffer!.sampleRate)
        // `push` returns the new length, so only the first sound since the last reset goes on to
        // the timer.
        if (heard.sounds.push({ from, to }) > 1) return
        // The clock doesn't run until the audio output is open
        const timer = setInterval(() => {
          if (context.currentTime < from) return
          heard.firstWordMs = performance.now() - heard.pressedAt
          clearInterval(timer)
        }, 4)
      },
    })
    return heard
  })

async function* readAloud(browser: Browser, path: string, voice: Voice): ReturnType<Area> {
  await using app = await openBuiltApp(browser)
  const { page } = app
  await voice.choose?.(app)
  await importByPicker(page, path)
  await button(page, 'Start Reading').click()
  const heard = await listen(page)
  async function playFromHere() {
    // Zero means that no word was heard yet. Without this reset, the wait below would end at once
    // with the previous time. The new list also makes the next sound the first one again.
    await heard.evaluate((all) => Object.assign(all, { firstWordMs: 0, sounds: [] }))
    // Other chapters may have hidden frames with the same id.
    const text = page.locator('iframe').filter({ visible: true }).first().contentFrame()
    await text.locator('#word').evaluate((word) => getSelection()!.selectAllChildren(word))
    await button(page, 'Play from here').waitFor()
    // What the app prepares during this time isn't measured, because the clock starts at the
    // press.
    await page.waitForTimeout(REACH_MS)
    await button(page, 'Play from here').click()
    await page.waitForFunction((all) => all.firstWordMs, heard)
    return heard.evaluate((all) => all.firstWordMs)
  }
  yield {
    name: `${voice.name}: Play to first word, cold`,
    measured: await playFromHere(),
    atMost: voice.coldMs,
    unit: 'ms',
  }
  // Each round must pause first and then select the word again. The median of three is the middle
  // one, so one slow round does no harm.
  const again: number[] = []
  for (let round = 0; round < 3; round++) {
    await button(page, 'Pause narration').click()
    again.push(await playFromHere())
  }
  yield { name: `${voice.name}: the same when loaded`, measured: median(again), atMost: 500, unit: 'ms' }

  // The last round plays on to the end of the book, where the pause button disappears. Only then
  // is the list of sounds complete.
  await button(page, 'Pause narration').waitFor({ state: 'detached', timeout: 60_000 })
  const sounds = await heard.evaluate((all) => all.sounds)
  // The book has five sentences, three in its first chapter and two in its second, so at least
  // that many sounds are expected.
  if (sounds.length < 5) throw new Error(`Only ${sounds.length} sounds were heard`)
  // `slice(1)` shifts the list by one, so `sounds[index]` is the sound before. If that one ends at
  // 3.2 s and the next begins at 3.6 s, the silence is 400 ms.
  const longest = Math.max(...sounds.slice(1).map(({ from }, index) => from - sounds[index]!.to))
  // Each includes a pause of 350 ms
  yield {
    name: `${voice.name}: longest silence`,
    measured: longest * 1000,
    atMost: 450,
    unit: 'ms',
  }
}

/**
 * Records a book while its pages are turned, which shows both how fast the recording is and
 * whether reading stays smooth.
 */
async function* generate(browser: Browser, path: string, voice: Voice): ReturnType<Area> {
  await using app = await openBuiltApp(browser, { qa: true })
  const { page, host } = app
  await voice.choose?.(app)
  await importByPicker(page, path)
  await button(page, 'More options').click()
  await page.getByRole('menuitem', { name: 'Generate Audio' }).click()
  const from = performance.now()
  await button(page, 'Start Reading').click()
  await page.getByText(/^Page 1 of/).waitFor()
  // Recordings are found in the host's data folder, not through the app's screen.
  const tracks = () => globSync('**/extracted/readaloud/*/*.mp3', { cwd: host.data })
  const turns: number[] = []
  while (!tracks().length) {
    if (performance.now() - from > 120_000) throw new Error('The audio was never finished')
    // Forty turns are enough for a median. After them, the loop only waits for the recording.
    if (turns.length < 40) turns.push(await timePageTurn(page))
    await page.waitForTimeout(200)
  }
  const measured = (performance.now() - from) / 1000
  // Proves that the turns really moved the book. The lookahead refuses page 1 but accepts page 10
  // or 12.
  await page.getByText(/^Page (?!1 )\d+ of/).waitFor()
  const spoken = sumBy(tracks(), (track) => statSync(join(host.data, track)).size) / voice.bytesPerSecond
  yield {
    name: `${voice.name}: recording, of its length`,
    measured,
    yardstick: spoken,
    atMost: voice.recordingTime,
    unit: 's',
  }
  yield { name: 'a page turn meanwhile', measured: median(turns), atMost: 50, unit: 'ms' }
}

/** Inputs for ffmpeg: a recording, noise that gets louder and quieter, and a deep tone. */
const SIGNALS = [
  ['-i', 'test/samples/tale.m4b'],
  ['-f', 'lavfi', '-i', 'anoisesrc=d=30:c=pink:seed=1,tremolo=f=0.1:d=1'],
  ['-f', 'lavfi', '-i', 'sine=f=45:d=10'],
]

/**
 * Returns how many LU our meter and ffmpeg differ for one signal. Both get the same decoded
 * samples, so differences in decoding or resampling can't matter.
 */
function loudnessError(input: string[], sampleRate: number): number {
  const format = ['-f', 'f32le', '-ac', '2', '-ar', `${sampleRate}`]
  // Thirty seconds of stereo floats at 48,000 Hz are 11.5 MB, far more than Node's default limit
  // for output.
  const bytes = execFileSync('ffmpeg', ['-v', 'error', ...input, ...format, '-'], { maxBuffer: 2 ** 28 })
  // The copy has a buffer of its own that starts at 0. The buffer behind Node's `Buffer` may be
  // larger and start elsewhere.
  const samples = new Float32Array(Uint8Array.from(bytes).buffer)
  const meter = new LoudnessMeter(sampleRate, 2)
  // The samples alternate between left and right, while the meter takes one array for each
  // channel.
  meter.addPlanar([0, 1].map((channel) => samples.filter((_, index) => index % 2 === channel)))
  // ffmpeg writes its report to stderr, which `execFileSync` wouldn't return.
  const { stderr } = spawnSync('ffmpeg', [...format, '-i', '-', '-af', 'ebur128', '-f', 'null', '-'], {
    input: bytes,
    encoding: 'utf8',
  })
  const theirs = /Integrated loudness:\s+I:\s+(\S+)/.exec(stderr)
  if (!theirs) throw new Error(`ffmpeg measured nothing: ${stderr}`)
  return Math.abs((meter.integratedLufs() ?? -70) - Number(theirs[1]))
}

/** Measures reading aloud, generating a readaloud, and the loudness meter of the music. */
export const narration: Area = async function* ({ browser }) {
  using folder = scratchFolder()
  const pack = (name: string, bodies: string[]) =>
    packTo(
      folder.file(name),
      epub({ title: name, pages: bodies.map((body, index) => ({ name: `p${index}`, title: 'Tide', body })) }),
    )
  // The difficult case for pauses: a long sentence after a very short one, and in the next chapter
  await pack('short.epub', [`<p>${OPENING} No. Yes.</p>`, `<p>${OPENING}</p><p>Gulls came.</p>`])
  // Lines of asterisks make pages that are turned but not spoken
  await pack('long.epub', ['<p>* * *</p>'.repeat(1200), ...Array<string>(4).fill(PROSE.repeat(7))])
  yield* readAloud(browser, folder.file('short.epub'), BUILT_IN)
  yield* generate(browser, folder.file('long.epub'), BUILT_IN)
  if (existsSync(join(MODELS, 'en_US-joe-medium'))) {
    // Only the first package of the catalog is served, under its catalog paths. On the disk, its
    // files lie in one folder, hence `basename`.
    const [joe] = VOICE_PACKAGES
    const hub = await startModelHub(
      Object.fromEntries(
        joe!.files.map(({ path }) => [path, readFileSync(join(MODELS, 'en_US-joe-medium', basename(path)))]),
      ),
    )
    yield* readAloud(browser, folder.file('short.epub'), NEURAL)
    yield* generate(browser, folder.file('long.epub'), NEURAL)
    await hub.stop()
  } else console.log(`There is no neural voice in ${MODELS}: it is not measured`)

  // `spawnSync` doesn't throw when a program is missing, but sets `error`.
  if (spawnSync('ffmpeg', ['-version']).error)
    return console.log('ffmpeg is missing: loudness is not compared')
  // Three signals at two rates give six differences, and the largest one counts.
  const errors = SIGNALS.flatMap((input) => [44_100, 48_000].map((rate) => loudnessError(input, rate)))
  yield {
    name: 'loudness, the furthest from ffmpeg’s',
    measured: Math.max(...errors),
    atMost: 0.2,
    unit: 'LU',
  }
}
