import { parentPort } from 'node:worker_threads'
import { tagNames } from './tagger.ts'

parentPort!.on('message', (text: string) => parentPort!.postMessage(tagNames(text)))
