import type { Clip, PublicationManifest } from '#app/lib/publication/manifests.ts'
import { followLink } from '#app/lib/publication/hrefs.ts'
import { Storyteller } from '#app/core/native/storyteller.ts'
import { publications } from '#app/platform/storage/publications.ts'
import { tracksOf } from '#app/dev/player-bench/tracks.ts'
import { keepToBook } from '#app/platform/player/clip-tracking.ts'
import { bookFiles } from '#app/platform/reader/document/book-files.ts'
import { clipBehindPart, clipBeside, isSameClip, kindsOf, silentBefore } from './steps.ts'
import { say, wait } from './voice.ts'
import { parseChapter } from '#app/platform/reader/document/parsing.ts'
import { mediaLength, mediaLink } from '#app/platform/reader/spoken-media.ts'

export type Spoken = { isPlaying: boolean; clip?: Clip; trouble?: string }
export type Narration = Awaited<ReturnType<typeof openNarration>>

/** Reads an opened book aloud: what was recorded is played, and the sentences without sound are said in between. */
export async function openNarration(
  book: string,
  { metadata, readingOrder }: PublicationManifest,
  tell: (spoken: Spoken) => void,
) {
  const language = [metadata.language ?? navigator.language].flat()[0]!
  const clips = await publications.getClips(book)
  if (clips.some(({ silent }) => !silent)) await Storyteller.loadTracks(await tracksOf(book))
  const chapters = new Map<string, Promise<Document>>()
  let leftOut: string[] = []
  let last: Clip | undefined
  let sounds = false
  let saying: AbortController | undefined
  const tellNow = () => tell({ isPlaying: sounds || saying !== undefined, clip: last })

  async function partOf({ textResource = '', fragmentId }: Clip): Promise<Element> {
    const type = readingOrder.find(({ href }) => href === textResource)?.type ?? ''
    if (!chapters.has(textResource)) {
      const markup = publications.getResource(book, { href: textResource })
      chapters.set(
        textResource,
        markup.then((text) => parseChapter(text, type).chapter),
      )
    }
    const chapter = await chapters.get(textResource)!
    return (fragmentId && chapter.getElementById(fragmentId)) || chapter.body
  }
  /** What has no sound in the narration: words are said, and a film on the page plays there in its turn. */
  async function perform(clip: Clip, signal: AbortSignal) {
    const part = await partOf(clip)
    const link = mediaLink(part)
    const media = link && followLink(clip.textResource ?? '', link)
    const files = media && bookFiles(await publications.describePublication(book))
    const seconds = files ? await mediaLength(files.address(media.href)) : 0
    await (seconds ? wait(seconds, signal) : say(part.textContent.trim(), language, signal))
  }

  async function stop() {
    saying?.abort()
    saying = undefined
    await Storyteller.pause()
    tellNow()
  }
  /** Says sentence after sentence until one has sound of its own. */
  async function sayFrom(first: Clip) {
    saying?.abort()
    const mine = new AbortController()
    saying = mine
    await Storyteller.pause()
    let next: Clip | undefined = first
    while (next?.silent) {
      last = next
      tellNow()
      await perform(next, mine.signal)
      if (mine.signal.aborted) return
      next = clipBeside(clips, next, 1, leftOut)
    }
    if (next) await playFrom(next)
    else await stop()
  }
  async function playFrom(clip: Clip) {
    if (clip.silent) return sayFrom(clip)
    saying?.abort()
    last = clip
    await Storyteller.seekTo(clip.relativeUrl, clip.start)
    await Storyteller.play()
    saying = undefined
    tellNow()
  }
  /** Where it plays it goes on there, else it waits there. */
  async function moveTo(clip: Clip | undefined) {
    if (!clip) return
    if (sounds || saying) return playFrom(clip)
    last = clip
    if (!clip.silent) await Storyteller.seekTo(clip.relativeUrl, clip.start)
    tellNow()
  }

  /** What the file holds behind the last sentence is no part of the book. */
  function finish() {
    const next = last && clipBeside(clips, last, 1, leftOut)
    if (next?.silent) return void sayFrom(next)
    if (next) return
    last = undefined
    void stop()
  }

  const listening = [
    Storyteller.addListener('isPlayingChanged', ({ isPlaying }) => {
      sounds = isPlaying
      tellNow()
    }),
    Storyteller.addListener('clipChanged', (clip) => {
      if (saying) return
      const unsaid = sounds && silentBefore(clips, last, clip, leftOut)
      if (unsaid) return void sayFrom(unsaid)
      last = clip
      tellNow()
    }),
    Storyteller.addListener('positionChanged', ({ position }) =>
      // the player tells first which sentence has begun
      queueMicrotask(() => {
        if (sounds && !saying && last?.end !== undefined && position >= last.end) finish()
      }),
    ),
    Storyteller.addListener('playbackEnded', finish),
    Storyteller.addListener('playbackFailed', ({ message }) =>
      tell({ isPlaying: sounds, clip: last, trouble: message }),
    ),
  ]

  keepToBook([])
  return {
    clips,
    /** What the listener may leave out of them. */
    kinds: kindsOf(clips),
    stop,
    /** From where it stopped, unless told otherwise. */
    async play(from = last ?? clips[0]) {
      if (!from) return
      if (last && isSameClip(from, last) && !from.silent) await Storyteller.play(true)
      else await playFrom(from)
    },
    moveTo,
    step: (by: 1 | -1) => moveTo(last && clipBeside(clips, last, by, leftOut)),
    leavePart: () => moveTo(last && clipBehindPart(clips, last, leftOut)),
    leaveOut(kinds: string[]) {
      leftOut = kinds
      keepToBook(kinds)
    },
    close() {
      listening.forEach((one) => one.remove())
      keepToBook(null)
      void stop()
    },
  }
}
