import { openFolders } from '../folders.ts'
import { isMemoryShort, serveTasks } from '../task-process.ts'
import { recognitionError } from './recognition-error.ts'
import { openRecognizer, recognizeStretch, type Recognizer, type StretchRequest } from './recognizer.ts'

/* The process that recognises speech. It keeps the model loaded until the host ends it. */

let recognizer: Promise<Recognizer> | undefined

const tasks = {
  async recognize({ folder, ...request }: StretchRequest & { folder: string }) {
    recognizer ??= openRecognizer(folder).catch((cause: unknown) => {
      // The next request opens it again
      recognizer = undefined
      throw recognitionError(isMemoryShort() ? 'LR_MODEL_MEMORY' : 'LR_MODEL_DAMAGED', cause)
    })
    return recognizeStretch(await recognizer, request)
  },
}
export type RecognitionTasks = typeof tasks

// Requests to servers ask which of them are the user's
openFolders(process.argv[2]!)
serveTasks(tasks)
// A plain exit would wait for the piece in progress
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'))
