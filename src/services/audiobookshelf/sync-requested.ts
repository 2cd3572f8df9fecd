import { createAction } from '@reduxjs/toolkit'

export const absSyncRequested = createAction<{ reason: string }>('abs/syncRequested')
