import { open, writeFile } from 'node:fs/promises'
import { parseFile, selectCover } from 'music-metadata'
import { secondsOf } from '../audio/audio-length.ts'
import { chaptersOf, narratorOf } from '../audio/audio-tags.ts'
import { pathToRead, pathToReplace } from '../files/paths.ts'
import { placeWhole } from '../files/unfinished.ts'

/** Texts that the file lacks are null. Its picture is written to `cover`, as it is; `hasCover` says whether it was. */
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

/** Walks an MP4 file's top-level boxes: `declared` is where the last one says it ends. Null when it is no such file. */
export async function audioFileLength(uri: string) {
  await using file = await open(pathToRead(uri))
  const { size } = await file.stat()
  const header = Buffer.alloc(16)
  let dataStart: number | undefined
  let at = 0
  while (at + 8 <= size) {
    await file.read(header, 0, 16, at)
    const type = header.toString('latin1', 4, 8)
    const isLarge = header.readUInt32BE(0) === 1
    const length = isLarge ? Number(header.readBigUInt64BE(8)) : header.readUInt32BE(0)
    // a length of 0 means "to the end of the file", and a tag appended by another program is no box
    if (length < 8 || !/^[a-z\d ]{4}$/.test(type) || (at === 0 && type !== 'ftyp'))
      return { size, declared: null, dataStart }
    if (type === 'mdat') dataStart ??= at + (isLarge ? 16 : 8)
    at += length
  }
  return { size, declared: at || null, dataStart }
}
