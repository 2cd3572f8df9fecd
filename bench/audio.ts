import { writeAudiobook } from '../test/audiobook.ts'
import { median, type Area } from './measure.ts'

export const audio: Area = async function* ({ host, page }) {
  const shortTracks = 6
  const tracks = writeAudiobook(host, [
    [
      { seconds: 20, hertz: 1000 },
      { seconds: 20, hertz: 2000 },
    ],
    ...Array.from({ length: shortTracks }, () => [{ seconds: 1, hertz: 1000 }]),
  ])
  const times = await page.evaluate(async (all) => {
    const { player } = app
    const pause = (ms: number) => new Promise((done) => setTimeout(done, ms))
    /** Returns the time from a command to the first sound with that frequency. */
    async function until(hertz: number, command: () => Promise<void>) {
      heard.length = 0
      const from = performance.now()
      await command()
      await pause(600)
      return heard.find((one) => one.at > from && Math.abs(one.hertz - hertz) < 300)!.at - from
    }
    await player.loadTracks(all)
    await player.seekTo('0', 5)
    await pause(500)
    const starts: number[] = []
    const seeks: number[] = []
    for (let round = 0; round < 7; round++) {
      starts.push(await until(1000, () => player.play()))
      seeks.push(await until(2000, () => player.seekTo('0', 25 + round)))
      await player.seekTo('0', 5 + round)
      await player.pause()
      await pause(200)
    }
    await player.seekTo('1', 0)
    heard.length = 0
    await player.play()
    await pause(7000)
    const loud = heard.filter(({ hertz }) => hertz)
    const oneNote = app.median(heard.slice(1).map(({ at }, index) => at - heard[index]!.at))
    const gaps = loud.slice(1).map(({ at }, index) => at - loud[index]!.at - oneNote)
    return { starts, seeks, gaps }
  }, tracks)
  yield { name: 'from "play" to the sound', measured: median(times.starts), atMost: 150, unit: 'ms' }
  yield { name: 'from a seek to the sound', measured: median(times.seeks), atMost: 100, unit: 'ms' }
  const betweenTracks = times.gaps.toSorted((a, b) => b - a).slice(0, shortTracks - 1)
  yield { name: 'silence between two tracks', measured: median(betweenTracks), atMost: 30, unit: 'ms' }
}
