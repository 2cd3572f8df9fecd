import { parentPort } from 'node:worker_threads'
import { encode } from '#app/platform/bridge/wire.ts'
import { unpack } from '../files/unpack.ts'
import { takeEpub } from './take-epub.ts'
import type { ImportTask } from './threads.ts'

const onProgress = (written: number, total: number) => parentPort!.postMessage({ written, total })

async function perform(task: ImportTask) {
  if ('unpack' in task) {
    await unpack(task.unpack, task.folder, { onProgress, skipDamaged: true })
    return {}
  }
  const { taken, toUnpack } = await takeEpub(task.take, onProgress)
  // Encoded here, so that the host's main thread only has to pass it on
  return { taken: encode(taken), toUnpack }
}

parentPort!.on('message', async (task: ImportTask) => {
  try {
    parentPort!.postMessage({ answer: await perform(task) })
  } catch (error) {
    const { message, code } = error as NodeJS.ErrnoException
    parentPort!.postMessage({ error: { message, code } })
  }
})
