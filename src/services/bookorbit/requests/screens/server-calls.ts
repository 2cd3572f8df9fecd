import { router, useFocusEffect, useNavigation } from 'expo-router'
import { useCallback, useEffect, useRef, useState } from 'react'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import type { BookOrbitClient } from '#app/services/bookorbit/client.ts'
import { bookOrbitClient } from '#app/services/bookorbit/session.ts'

type Call<Result> = (client: BookOrbitClient) => Promise<Result>
type Loaded<Data> = { data?: Data; error?: unknown; isLoading: boolean }

/** Returns the result of the latest load. A failure keeps the data that was loaded before. */
export function useServerLoad<Data>(serverUuid: string) {
  const [state, setState] = useState<Loaded<Data>>({ isLoading: false })
  const newest = useRef(0)
  const load = useCallback(
    async (read: Call<Data>) => {
      const generation = ++newest.current
      setState((before) => ({ ...before, isLoading: true }))
      const outcome = await bookOrbitClient(serverUuid)
        .then(read)
        .then(
          (data) => ({ data, error: undefined }),
          (error: unknown) => ({ error }),
        )
      if (generation === newest.current) setState((before) => ({ ...before, ...outcome, isLoading: false }))
    },
    [serverUuid],
  )
  return { ...state, load }
}

/** Loads whenever the screen gains focus and whenever `read`, which must be memoised, changes. */
export function useFocusedLoad<Data>(serverUuid: string, read: Call<Data>) {
  const { load, ...state } = useServerLoad<Data>(serverUuid)
  useFocusEffect(useCallback(() => void load(read), [load, read]))
  // An action reloads when it ends, and the user may have switched to another view by then
  const latestRead = useRef(read)
  useEffect(() => {
    latestRead.current = read
  }, [read])
  return { ...state, reload: () => load(latestRead.current) }
}

/**
 * Returns `run`, which makes a call and returns whether it succeeded. A failure is shown in an alert with the given
 * title.
 */
export function useServerAction(serverUuid: string) {
  const navigation = useNavigation()
  const [running, setRunning] = useState(0)
  async function run(
    failureTitle: string,
    call: Call<unknown>,
    describe = syncErrorMessage,
  ): Promise<boolean> {
    setRunning((count) => count + 1)
    try {
      await call(await bookOrbitClient(serverUuid))
      return true
    } catch (error) {
      void showAlert(failureTitle, describe(error))
      return false
    } finally {
      setRunning((count) => count - 1)
    }
  }
  /** Then closes the page, unless the user has left it while the server was asked. */
  async function runAndLeave(failureTitle: string, call: Call<unknown>): Promise<void> {
    if ((await run(failureTitle, call)) && navigation.isFocused()) router.back()
  }
  return { run, runAndLeave, isBusy: running > 0 }
}

export const confirmAction = (title: string, message: string, button: string): Promise<boolean> =>
  showConfirmation(title, message, button, { destructive: true, cancel: 'Keep' })
