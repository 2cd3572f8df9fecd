import { open, writeFile } from 'node:fs/promises'
import { parseFile, selectCover } from 'music-metadata'
import { secondsOf } from '../audio/audio-length.ts'
import { chaptersOf, narratorOf } from '../audio/audio-tags.ts'
import { measureMp4 } from '../audio/mp4-length.ts'
import { fileReader } from '../audio/range-reader.ts'
import { pathToRead, pathToReplace } from '../files/paths.ts'
import { placeWhole } from '../files/unfinished.ts'

/** Missing texts are null. The file's picture is written to `cover`; `hasCover` tells whether there was one. */
export async function readAudioMetadata(uri: string, cover: string | null = null) {
  const path = pathToRead(uri)
  const found = await parseFile(path, { includeChapters: true })
  const { title, album, artist, albumartist, description, longDescription, comment, picture } = found.common
  const image = selectCover(picture)
  if (image && cover) await placeWhole(pathToReplace(cover), (at) => writeFile(at, image.data))
  return {
    title: title ?? null,
    albumTitle: album ?? null,
    artist: artist ?? albumartist ?? null,
    narrator: narratorOf(found),
    description: longDescription ?? description?.[0] ?? comment?.[0]?.text ?? null,
    duration: (await secondsOf(path, found.format.duration)) ?? 0,
    chapters: chaptersOf(found),
    hasCover: image !== null && cover !== null,
  }
}

export async function audioFileLength(uri: string) {
  await using file = await open(pathToRead(uri))
  return await measureMp4(await fileReader(file))
}
