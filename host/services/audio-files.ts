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

/**
 * Returns what tells to which book a track belongs. The length is the stated one, as measuring it takes long. `names` are
 * those of the file and its folder, which help to read old tags.
 */
export async function readAudioTags(uri: string, names: string) {
  const found = await parseFile(pathToRead(uri), { includeChapters: true, skipCovers: true })
  const read = textReader(found, names)
  return {
    album: albumAndArtistOf(found, read).album,
    seconds: found.format.duration ?? 0,
    hasChapters: chaptersOf(found, read).length > 1,
  }
}

/** Missing texts are null. The file's picture is written to `cover`; `hasCover` tells whether there was one. */
export async function readAudioMetadata(uri: string, cover: string | null = null, names = '') {
  const path = pathToRead(uri)
  const found = await parseFile(path, { includeChapters: true })
  const { title, description, longDescription, comment } = found.common
  const read = textReader(found, names)
  const { album, artist } = albumAndArtistOf(found, read)
  const image = selectCover(found.common.picture)
  if (image && cover) await placeWhole(pathToReplace(cover), (at) => writeFile(at, image.data))
  return {
    title: read(title),
    albumTitle: album,
    artist,
    narrator: narratorOf(found, read),
    description: read(longDescription ?? description?.[0] ?? comment?.[0]?.text),
    duration: (await secondsOf(path, found.format.duration)) ?? 0,
    chapters: chaptersOf(found, read),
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
