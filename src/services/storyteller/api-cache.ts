import { type BaseQueryFn, createApi } from '@reduxjs/toolkit/query/react'
import type { ServerError, ServerRequest } from './request.ts'

const baseQuery: BaseQueryFn<ServerRequest, unknown, ServerError> = async (request, { dispatch, signal }) =>
  (await import('./request.ts')).requestServer(request, dispatch, signal)

/** What the store mounts of `serverApi`. The endpoints stand apart, since they need the store's own types. */
export const serverApiCache = createApi({ reducerPath: 'serverApi', baseQuery, endpoints: () => ({}) })
