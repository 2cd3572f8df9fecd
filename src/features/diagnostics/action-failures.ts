import { UNREPORTED_ACTION_ENDPOINTS } from '#app/core/reporting/report-helpers.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'

export type ActionFailure = { endpoint: string; message: string; status?: number | string }

/** A code such as "DOWNLOAD_LIMIT_FULL" is a result that the caller expects. */
const errorCode = /^(?:[a-z\d]+(?:-[a-z\d]+)+|[A-Z\d]+(?:_[A-Z\d]+)+)$/

/** Returns the report for a rejected mutation, or nothing when the app isn't at fault. */
export function actionFailure(action: unknown): ActionFailure | undefined {
  const { type, meta, error, payload } = recordOf(action)
  if (type !== 'localApi/executeMutation/rejected') return undefined
  const { condition, aborted, arg } = recordOf(meta)
  const { endpointName: endpoint } = recordOf(arg)
  if (condition || aborted || typeof endpoint !== 'string' || UNREPORTED_ACTION_ENDPOINTS.has(endpoint))
    return undefined
  const thrown = recordOf(error)
  const { code, status, data, error: answered } = recordOf(payload)
  if (thrown.name === 'AbortError' || thrown.name === 'ConditionError' || typeof code === 'string')
    return undefined
  const message = [answered, recordOf(data).message, payload, thrown.message]
    .find((text) => typeof text === 'string')
    ?.trim()
  if (message && errorCode.test(message)) return undefined
  return {
    endpoint,
    message: message || 'rejected without a message',
    ...((typeof status === 'number' || typeof status === 'string') && { status }),
  }
}
