type Server = { uuid: string }

/**
 * Visits servers one after the other until the time is up. The next round begins where this one stopped, so that
 * every server has its turn, and one that fails or takes long isn't the first again.
 */
export function createServerRounds<S extends Server>(
  visit: (server: S) => Promise<unknown>,
  onFailure: (server: S, error: unknown) => void,
) {
  let next = 0
  return async (servers: readonly S[], budgetMs: number, now = Date.now): Promise<void> => {
    const count = servers.length
    const start = count ? next % count : 0
    const began = now()
    for (let i = 0; i < count && now() - began <= budgetMs; i++) {
      const server = servers[(start + i) % count]!
      next = (start + i + 1) % count
      try {
        await visit(server)
      } catch (error) {
        onFailure(server, error)
      }
    }
  }
}
