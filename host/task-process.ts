import { type ChildProcess, fork } from 'node:child_process'
import pLimit from 'p-limit'

const IDLE_MS = 5 * 60_000

type Tasks = Record<string, (request: never) => unknown>

/** Starts a script that calls `serveTasks`. It doesn't keep the host alive. */
export function forkTasks(script: URL, args: string[] = []): ChildProcess {
  const child = fork(script, args, {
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
  process.on('message', async ({ task, request }: { task: string; request: never }) => {
    try {
      process.send!({ answer: await tasks[task]!(request) })
    } catch (error) {
      process.send!({ error: error instanceof Error ? error.message : String(error) })
    }
  })
}

/**
 * An engine in a process of its own, started on demand and ended when idle. It takes one request at a time; a crash
 * fails that request with `crashMessage`, and the next starts the process again.
 */
export function createTaskProcess<T extends Tasks>(start: () => ChildProcess, crashMessage: string) {
  const inTurn = pLimit(1)
  let child: ChildProcess | undefined
  let idle: NodeJS.Timeout | undefined

  function restart(): ChildProcess {
    const started = start()
    return started.on('close', () => {
      if (child === started) child = undefined
    })
  }
  /** Fails the request in progress. */
  function stop(): void {
    child?.kill('SIGKILL')
    child = undefined
  }

  const run = <Task extends keyof T>(task: Task, request: Parameters<T[Task]>[0]) =>
    inTurn(() => {
      type Answer = Awaited<ReturnType<T[Task]>>
      clearTimeout(idle)
      const running = (child ??= restart())
      return new Promise<Answer>((resolve, reject) => {
        const onClose = () => reject(new Error(crashMessage))
        running.once('close', onClose)
        running.once('message', ({ answer, error }: { answer: Answer; error?: string }) => {
          running.off('close', onClose)
          idle = setTimeout(stop, IDLE_MS).unref()
          if (error === undefined) resolve(answer)
          else reject(new Error(error))
        })
        running.send({ task, request })
      })
    })
  return { run, stop }
}
