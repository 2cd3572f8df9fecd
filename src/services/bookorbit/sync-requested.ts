import { createAction } from '@reduxjs/toolkit'

export const bookOrbitSyncRequested = createAction<{ reason: string }>('bookorbit/syncRequested')
