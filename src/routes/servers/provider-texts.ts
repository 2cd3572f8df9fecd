import type { ServerProvider } from '#app/database/schema.ts'

/** The others have rows of their own. */
export type AddableProvider = Exclude<ServerProvider, 'lectern_cloud' | 'patreon_manual'>
type ProviderTexts = {
  /** The row under "Add a Server". */
  row: { icon: string; title: string; subtitle: string }
  /** Follows "Connect" in the form's heading and "Add" on its button. */
  noun: string
  description: string
  credentials?: 'required' | 'optional'
  examplePath?: string
}

const HEALTH_HINT = 'You can optionally add a dedicated health endpoint URL later, under Connections.'

export const PROVIDER_TEXTS: Record<AddableProvider, ProviderTexts> = {
  bookorbit_manual: {
    row: { icon: 'books.vertical', title: 'BookOrbit', subtitle: 'Your books, audio and readalouds' },
    noun: 'BookOrbit server',
    description: 'Sign in to your BookOrbit server to choose your libraries.',
    credentials: 'required',
  },
  storyteller_manual: {
    row: { icon: 'book', title: 'Storyteller', subtitle: 'Self-hosted, open-source server' },
    noun: 'Storyteller server',
    description:
      'Add the base URL for your Storyteller instance to sync your library and start downloading books.',
  },
  opds_manual: {
    row: { icon: 'books.vertical', title: 'OPDS catalog', subtitle: 'Calibre-Web and other OPDS feeds' },
    noun: 'OPDS catalog',
    description: `Add your OPDS endpoint URL. ${HEALTH_HINT}`,
    credentials: 'optional',
    examplePath: '/opds',
  },
  plex_manual: {
    row: { icon: 'play.fill', title: 'Plex', subtitle: 'Your Plex media server' },
    noun: 'Plex server',
    description: `Add the base URL for your Plex server. ${HEALTH_HINT}`,
  },
  audiobookshelf_manual: {
    row: { icon: 'headphones', title: 'Audiobookshelf', subtitle: 'Self-hosted audiobooks & podcasts' },
    noun: 'Audiobookshelf server',
    description: `Add the base URL for your Audiobookshelf server. ${HEALTH_HINT}`,
    credentials: 'required',
  },
}

const isAddable = (name: string): name is AddableProvider => Object.hasOwn(PROVIDER_TEXTS, name)
/** In the order of the rows. */
export const ADDABLE_PROVIDERS = Object.keys(PROVIDER_TEXTS).filter(isAddable)
export const toAddableProvider = (name = ''): AddableProvider =>
  isAddable(name) ? name : 'storyteller_manual'

export const addLabel = (provider: AddableProvider): string => `Add ${PROVIDER_TEXTS[provider].noun}`
