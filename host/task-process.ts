import { type ChildProcess, fork } from 'node:child_process'
import pLimit from 'p-limit'
import { failure } from './failure.ts'

const IDLE_MS = 5 * 60_000
/** No request takes nearly as long, even on a slow computer. */
const LONGEST_TASK_MS = 30 * 60_000

type Tasks = Record<string, (request: never) => unknown>

/** Starts a script that calls `serveTasks`. It doesn't keep the host alive. `env` adds to the host's environment. */
export function forkTasks(script: URL, args: string[] = [], env: Record<string, string> = {}): ChildProcess {
  const child = fork(script, args, {
    env: { ...process.env, ...env },
    execArgv: ['--no-warnings'],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  child.on('error', () => child.kill())
  child.unref()
  child.channel?.unref()
  return child
}

/** In the child process: answers the host's requests. */
export function serveTasks(tasks: Tasks): void {
  // Without a callback, an answer to a host that has just ended would crash the process
  const send = (answer: object) => process.send!(answer, () => {})
  process.on('message', async ({ id, task, request }: { id: number; task: string; request: never }) => {
    try {
      send({ id, answer: await tasks[task]!(request) })
    } catch (error) {
      send({ id, error: failure(error) })
    }
  })
}

/** As much as the largest model needs while it is loaded. */
const MODEL_MEMORY_BYTES = 700_000_000
/** In the child process: tells why a model can't be loaded, as engines give the same error for a damaged one. */
export function isMemoryShort(): boolean {
  try {
    return !new ArrayBuffer(MODEL_MEMORY_BYTES)
  } catch {
    return true
  }
}

/**
 * In the child process: opens a model whose files are named without their folder. On Windows, engines can't open a path with
 * letters such as those of a user called Müller.
 */
export async function openInside<Model>(folder: string, open: () => Promise<Model>): Promise<Model> {
  const before = process.cwd()
  process.chdir(folder)
  try {
    return await open()
  } finally {
    // Windows neither moves nor deletes the folder in which a process runs
    process.chdir(before)
  }
}

/**
 * An engine in a process of its own, started on demand and ended when idle. It takes `atOnce` requests at a time; a crash
 * fails them with `crashMessage`, and the next one starts the process again. A request that takes longer than `longestMs`
 * ends the process, because engines can hang without an error.
 */
export function createTaskProcess<T extends Tasks>(
  start: () => ChildProcess,
  crashMessage: string,
  { atOnce = 1, idleMs = IDLE_MS, longestMs = LONGEST_TASK_MS } = {},
) {
  const inTurn = pLimit(atOnce)
  let child: ChildProcess | undefined
  let idle: NodeJS.Timeout | undefined
  let lastId = 0
  let stops = 0

  function restart(): ChildProcess {
    const started = start()
    return started.on('close', () => {
      if (child === started) child = undefined
    })
  }
  /** Fails all requests, also those that wait for their turn. */
  function stop(): void {
    stops++
    child?.kill('SIGKILL')
    child = undefined
  }

  function run<Task extends keyof T>(task: Task, request: Parameters<T[Task]>[0]) {
    const stopsBefore = stops
    return inTurn(() => {
      if (stops !== stopsBefore) throw new Error(crashMessage)
      type Answer = Awaited<ReturnType<T[Task]>>
      clearTimeout(idle)
      const running = (child ??= restart())
      const id = ++lastId
      const { promise, resolve, reject } = Promise.withResolvers<Answer>()
      const onClose = () => reject(new Error(crashMessage))
      function onMessage(message: { id: number; answer: Answer; error?: ReturnType<typeof failure> }) {
        if (message.id !== id) return
        if (!message.error) resolve(message.answer)
        else reject(Object.assign(new Error(message.error.message), message.error))
      }
      running.on('close', onClose).on('message', onMessage)
      running.send({ id, task, request })
      const tooLong = setTimeout(() => running.kill('SIGKILL'), longestMs).unref()
      return promise.finally(() => {
        clearTimeout(tooLong)
        running.off('close', onClose).off('message', onMessage)
        if (inTurn.activeCount === 1) idle = setTimeout(stop, idleMs).unref()
      })
    })
  }
  return { run, stop }
}
