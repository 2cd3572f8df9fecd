import { createAction } from '@reduxjs/toolkit'

export const plexSyncRequested = createAction<{ reason: string }>('plex/syncRequested')
