/**
 * Limits the number of simultaneous requests per server, so that a small home server isn't overloaded and one that
 * doesn't answer doesn't block others. The latest request goes first, because it is for the current screen.
 */
export function turnsByServer(atOnce: number) {
  const servers = new Map<string, { running: number; waiting: (() => void)[] }>()
  return async <T>(address: string, run: () => Promise<T>): Promise<T> => {
    const { origin } = new URL(address)
    const server = servers.get(origin) ?? { running: 0, waiting: [] }
    servers.set(origin, server)
    if (server.running < atOnce) server.running++
    else await new Promise<void>((go) => server.waiting.push(go))
    try {
      return await run()
    } finally {
      const next = server.waiting.pop()
      if (next) next()
      else if (!--server.running) servers.delete(origin)
    }
  }
}
