import { type BaseQueryFn, createApi } from '@reduxjs/toolkit/query/react'
import type { ServerError, ServerRequest } from './request.ts'

const baseQuery: BaseQueryFn<ServerRequest, unknown, ServerError> = async (request, { dispatch, signal }) =>
  (await import('./request.ts')).requestServer(request, dispatch, signal)

/** The part of `serverApi` that the store needs. The endpoints are separate because they use the store's types. */
export const serverApiCache = createApi({ reducerPath: 'serverApi', baseQuery, endpoints: () => ({}) })
