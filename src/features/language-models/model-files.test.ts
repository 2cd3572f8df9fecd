import { randomBytes } from 'node:crypto'
import { afterAll, beforeEach, expect, test, vi } from 'vitest'
import { files } from '#app/platform/storage/files.ts'
import { file, startTestServer } from '../../../test/servers/base.ts'
import {
  downloadModelFile,
  modelFileBytes,
  modelFileDownloaded,
  modelFilePath,
  removeModelFile,
} from './model-files.ts'

const content = randomBytes(1_000_001)
const hub = await startTestServer({ 'GET /model': (request) => file(request, content) })
afterAll(() => hub.stop())
const model = { id: 'tiny', url: `${hub.url}/model`, file: 'tiny.gguf' }
const isIntact = async () => content.equals(await files.readBytes(modelFilePath(model.file)))

beforeEach(async () => {
  hub.clearFaults()
  hub.requests.length = 0
  await removeModelFile(model)
})

async function breakOffDownload(): Promise<number> {
  hub.fail('/model', { cutAfter: 400_000, times: 1 })
  await expect(downloadModelFile(model)).rejects.toThrow('The network connection was lost')
  const kept = await modelFileBytes(model.file)
  expect(kept).toBeGreaterThan(0)
  return kept
}

test.each([
  ['sends the rest', false],
  ['sends the whole file again', true],
])('a cut-off download is no model, and is completed when the server %s', async (_, ignoreRange) => {
  const kept = await breakOffDownload()
  expect(await modelFileDownloaded(model.file)).toBe(false)

  hub.fail('/model', { ignoreRange })
  const fractions: number[] = []
  await downloadModelFile(model, (fraction) => fractions.push(fraction))
  expect(hub.requests.at(-1)?.headers.range).toBe(`bytes=${kept}-`)
  expect(fractions[0]).toBeGreaterThanOrEqual(kept / (kept + content.length))
  expect(fractions.at(-1)).toBe(1)
  expect(await isIntact()).toBe(true)
  expect(await modelFileBytes(model.file)).toBe(content.length)
})

test('an error status discards the partial file', async () => {
  await breakOffDownload()
  hub.fail('/model', { reply: { status: 416 } })
  await expect(downloadModelFile(model)).rejects.toThrow('The model server answered 416.')
  expect(await modelFileBytes(model.file)).toBe(0)
})

test('a full disk says so, and keeps what has arrived', async () => {
  const kept = await breakOffDownload()
  const huge = 2 ** 52
  const headers = {
    'content-length': String(huge),
    'content-range': `bytes ${kept}-${kept + huge - 1}/${kept + huge}`,
  }
  hub.fail('/model', { reply: { status: 206, headers, body: 'more than fits' }, stallAfter: 1 })
  await expect(downloadModelFile(model)).rejects.toThrow('no space left on device')
  expect(await modelFileBytes(model.file)).toBe(kept)
  expect(await modelFileDownloaded(model.file)).toBe(false)
})

test('a second request for the same model joins the download in progress', async () => {
  const onProgress = vi.fn<(fraction: number) => void>()
  await Promise.all([downloadModelFile(model), downloadModelFile(model, onProgress)])
  expect(hub.requests).toHaveLength(1)
  expect(onProgress).toHaveBeenLastCalledWith(1)
  expect(await isIntact()).toBe(true)
})

test('a file of a million bytes is no model, but counts on disk and is removed with the partial file', async () => {
  const kept = await breakOffDownload()
  await files.writeBytes(modelFilePath(model.file), new Uint8Array(1_000_000))
  expect(await modelFileDownloaded(model.file)).toBe(false)
  expect(await modelFileBytes(model.file)).toBe(kept + 1_000_000)
  await removeModelFile(model)
  expect(await modelFileBytes(model.file)).toBe(0)
})
