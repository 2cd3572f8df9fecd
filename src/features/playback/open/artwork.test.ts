import { beforeAll, expect, test } from 'vitest'
import { getBookDirUrl, getLocalBookCoverUrl } from '#app/core/files/storage-layout.ts'
import { getEntryBook } from '#app/database/entries/entry-books.ts'
import { setLinkingMode } from '#app/database/links/linking-mode.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { openLibrary } from '../../../../test/library.ts'
import { addBooks, linkBooks } from '../../../../test/small-library.ts'
import { resolveArtwork } from './artwork.ts'

beforeAll(openLibrary)

test('the media controls show the cover that was chosen for the book before this copy was linked', async () => {
  setLinkingMode(true)
  const chosen = 'covers/cover-audiobook-a1.png'
  const own = 'covers/own.png'
  await files.makeDirectoryAsync(`${dataDirectory}covers`, { intermediates: true })
  for (const path of [chosen, own]) await files.writeText(dataDirectory + path, path)
  await addBooks({
    edited: { ebook: 'DOWNLOADED', audiobookCoverLocalPath: chosen },
    heard: { audiobook: 'DOWNLOADED', audiobookCoverLocalPath: own },
  })
  const artwork = async () => resolveArtwork((await getEntryBook('heard'))!, 'audiobook', null)
  expect(await artwork()).toBe(dataDirectory + own)
  await linkBooks('edited', 'heard')
  expect(await artwork()).toBe(dataDirectory + chosen)
})

test('the media controls show the cover that was chosen for an ebook whose audio was generated', async () => {
  const chosen = 'covers/cover-ebook-b2.png'
  await addBooks({ told: { ebook: 'DOWNLOADED', readaloud: 'DOWNLOADED', ebookCoverLocalPath: chosen } })
  await files.makeDirectoryAsync(getBookDirUrl('told'), { intermediates: true })
  for (const uri of [dataDirectory + chosen, getLocalBookCoverUrl('told')]) await files.writeText(uri, uri)
  expect(await resolveArtwork((await getEntryBook('told'))!, 'readaloud', null)).toBe(dataDirectory + chosen)
})
