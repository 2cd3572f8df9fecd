import { open, writeFile } from 'node:fs/promises'
import { parseFile, selectCover } from 'music-metadata'
import { secondsOf } from '../audio/audio-length.ts'
import { albumAndArtistOf, chaptersOf, narratorOf, textReader } from '../audio/audio-tags.ts'
import { measureMp4 } from '../audio/mp4-length.ts'
import { fileReader } from '../audio/range-reader.ts'
import { pathToRead, pathToReplace } from '../files/paths.ts'
import { placeWhole } from '../files/unfinished.ts'

/** Protected by Audible, by iTunes, or in the standard way. */
const LOCKED_SOUND = /^(aavd|drms|p608|enca)$/

/** Returns what tells to which book a track belongs. The length is the stated one, as measuring it takes long. */
export async function readAudioTags(uri: string) {
  const found = await parseFile(pathToRead(uri), { includeChapters: true, skipCovers: true })
  return {
    album: albumAndArtistOf(found).album,
    seconds: found.format.duration ?? 0,
    hasChapters: chaptersOf(found).length > 1,
  }
}

/** Missing texts are null. The file's picture is written to `cover`; `hasCover` tells whether there was one. */
export async function readAudioMetadata(uri: string, cover: string | null = null) {
  const path = pathToRead(uri)
  const found = await parseFile(path, { includeChapters: true })
  const { title, description, longDescription, comment } = found.common
  const read = textReader(found)
  const { album, artist } = albumAndArtistOf(found)
  const image = selectCover(found.common.picture)
  if (image && cover) await placeWhole(pathToReplace(cover), (at) => writeFile(at, image.data))
  return {
    title: read(title),
    albumTitle: album,
    artist,
    narrator: narratorOf(found),
    description: read(longDescription ?? description?.[0] ?? comment?.[0]?.text),
    duration: (await secondsOf(path, found.format.duration)) ?? 0,
    chapters: chaptersOf(found),
    disc: found.common.disk.no,
    track: found.common.track.no,
    hasCover: image !== null && cover !== null,
    isLocked: found.format.trackInfo.some(({ codecId }) => LOCKED_SOUND.test(codecId ?? '')),
  }
}

export async function audioFileLength(uri: string) {
  await using file = await open(pathToRead(uri))
  return await measureMp4(await fileReader(file))
}
