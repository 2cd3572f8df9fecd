import { httpError } from '#app/lib/errors/failure-code.ts'
import { noteServerClock } from '#app/lib/time/server-clocks.ts'
import { deviceFetch, type DeviceRequest } from '#app/platform/network.ts'
import { storytellerApiUrl } from './urls.ts'

export type StorytellerSession = { baseUrl: string; token: string }

/** Sends a request with the server's token. Unlike `serverApi`, it neither parses nor keeps the answer. */
export async function signedInRequest(
  { baseUrl, token }: StorytellerSession,
  path: string,
  request: DeviceRequest = {},
): Promise<Response> {
  const response = await deviceFetch(storytellerApiUrl(baseUrl, path), {
    ...request,
    headers: {
      Authorization: `Bearer ${token}`,
      Accept: 'application/json',
      ...(request.body && { 'Content-Type': 'application/json' }),
    },
  })
  noteServerClock(baseUrl, response)
  return response
}

export async function readJson(session: StorytellerSession, path: string): Promise<unknown> {
  const response = await signedInRequest(session, path)
  const { ok, status } = response
  if (!ok)
    throw httpError(
      status === 401 ? 'Sign in to this server again to edit.' : `The server answered ${status}.`,
      status,
    )
  return response.json()
}
