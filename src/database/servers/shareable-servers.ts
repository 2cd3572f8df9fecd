const shareable = ['storyteller_manual', 'opds_manual', 'audiobookshelf_manual', 'bookorbit_manual']

/** Whether another reader can add the server from a link: not where each needs an account of their own. */
export const isShareableServer = (provider: string): boolean => shareable.includes(provider)
