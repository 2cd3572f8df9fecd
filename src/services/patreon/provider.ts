import type { Provider } from '#app/services/providers.ts'
import { patreonDownloader } from './download.ts'
import { runPatreonSync } from './endpoints.ts'
import { canSyncPatreon, logout } from './session.ts'

export const provider: Provider = {
  sync: runPatreonSync,
  canSync: canSyncPatreon,
  beforeDelete: logout,
  download: patreonDownloader,
}
