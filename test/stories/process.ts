import { once } from 'node:events'
import { createComputers } from './computers.ts'
import { inventStory, runStory, shorten, tellStory } from './stories.ts'

/* Plays the stories whose seeds its parent sends, one at a time. `STORY_LOG` shows their steps, and what the app logs. */

const log = process.env.STORY_LOG ? console.log : undefined
// Work of a page that has closed may fail
process.on('unhandledRejection', (error) => log?.(error))
const [script] = (await once(process, 'message')) as [string]
const computers = await createComputers(script)
process.on('disconnect', () => process.exit())
process.on('exit', () => computers.end())

async function play({ seed, shortens }: { seed: number; shortens: boolean }): Promise<string | null> {
  try {
    const failure = await runStory(inventStory(seed), computers, log)
    return failure && tellStory(shortens ? await shorten(failure, computers) : failure)
  } catch (error) {
    return `seed ${seed}: ${(error as Error).stack}`
  }
}
process.on('message', async (asked: Parameters<typeof play>[0]) => process.send!(await play(asked)))
