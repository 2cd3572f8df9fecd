import { createHash, randomBytes } from 'node:crypto'
import { createReadStream, rmSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import type { Browser, Page } from 'playwright-core'
import { filledLibrary } from '../e2e/filled-library.ts'
import { novel } from '../test/books.ts'
import { packTo } from '../test/epub.ts'
import { openBuiltApp } from './built-app.ts'
import { droppedShelf } from './dropped-shelf.ts'
import { type Area, compare, timed } from './measure.ts'
import { importByPicker, peakMemoryOf, scratchFolder, writeLargeM4b } from './real-screens.ts'

async function* epubs(browser: Browser) {
  using folder = scratchFolder()
  // Both show shelves on Home, which is drawn behind the closing sheet
  await using small = await openBuiltApp(browser, { data: await filledLibrary(100) })
  await using full = await openBuiltApp(browser, { data: await filledLibrary(10_000) })
  let count = 0
  async function importInto(page: Page) {
    const path = folder.file(`${count++}.epub`)
    // A megabyte of text, which compresses well, and pictures, which don't
    await packTo(path, { ...novel(20, 125), 'EPUB/pic.png': randomBytes(1900 << 10) })
    const ms = await importByPicker(page, path)
    await page.goBack()
    return ms
  }
  const ratio = await compare('an EPUB of 2 MB into 10,000 books', 1.3, {
    measured: () => importInto(full.page),
    yardstick: () => importInto(small.page),
  })
  yield ratio
  yield { name: 'the same by the clock', measured: ratio.measured, atMost: 300, unit: 'ms' }
}

async function* audiobooks(browser: Browser) {
  using folder = scratchFolder()
  await using app = await openBuiltApp(browser)
  const [path, copy] = [folder.file('tale.m4b'), folder.file('copy')]
  async function importIt() {
    const ms = await importByPicker(app.page, path)
    await app.page.goBack()
    return ms
  }
  writeLargeM4b(path, 100)
  await importIt()
  const yardstick = peakMemoryOf(app.host.pid)

  // An import hashes the file too, to recognise it the next time, which takes most of the time
  async function copyAndHash() {
    writeLargeM4b(path, 1024)
    const ms = await timed(async () => {
      await copyFile(path, copy)
      await pipeline(createReadStream(copy), createHash('md5'))
    })
    rmSync(copy)
    return ms
  }
  yield compare(
    'an m4b of 1 GB, to copying and hashing it',
    1,
    { measured: importIt, yardstick: copyAndHash },
    { rounds: 3, warmUp: 0 },
  )
  const measured = peakMemoryOf(app.host.pid)
  yield { name: "the host's memory for it, to 100 MB", measured, yardstick, atMost: 1.3, unit: 'MB' }
}

/** Measures the time from choosing a file to its book's page, in the built app. */
export const importing: Area = async function* ({ browser }) {
  yield* epubs(browser)
  yield* droppedShelf(browser)
  yield* audiobooks(browser)
}
