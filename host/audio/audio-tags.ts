import type { IAudioMetadata } from 'music-metadata'

const tagsOf = ({ native }: IAudioMetadata) => Object.values(native).flat()

/** Audiobooks name their narrator in a tag of its own, or else as the composer. */
export function narratorOf(audio: IAudioMetadata): string | null {
  const own = tagsOf(audio).find(({ id }) => /(^|:)(narrator|©nrt)$/i.test(id))?.value
  return typeof own === 'string' ? own : (audio.common.composer?.join(', ') ?? null)
}

type Chapter = { start: number; title: string }
const seconds = (time: string) => time.split(':').reduce((sum, part) => sum * 60 + Number(part), 0)

/** Ogg files have chapters as plain tags: CHAPTER001=00:01:30.000, CHAPTER001NAME=One. */
function plainChaptersOf(audio: IAudioMetadata): Chapter[] {
  const tags = new Map(tagsOf(audio).map(({ id, value }) => [id.toUpperCase(), String(value)]))
  return [...tags]
    .filter(([id]) => /^CHAPTER\d+$/.test(id))
    .map(([id, time]) => ({ start: seconds(time), title: tags.get(`${id}NAME`) ?? '' }))
    .filter(({ start }) => Number.isFinite(start))
}

/** The chapters in order, with their starts in seconds. A chapter without a name has an empty title. */
export function chaptersOf(audio: IAudioMetadata): Chapter[] {
  const named = audio.format.chapters?.map(({ start, timeScale = 1, title }) => ({
    start: start / timeScale,
    title: title ?? '',
  }))
  return (named ?? plainChaptersOf(audio)).toSorted((a, b) => a.start - b.start)
}
