import { act, screen } from '@testing-library/react'
import { useCallback } from 'react'
import { expect, onTestFinished, test } from 'vitest'
import { sharedValue } from '#app/ui/shared-value.ts'
import { openLibrary } from '../../../../../test/library.ts'
import { renderPages } from '../../../../../test/pages.tsx'
import { addBookOrbitServer } from '../../../../../test/servers/add-bookorbit.ts'
import { startBookOrbit } from '../../../../../test/servers/bookorbit.ts'
import { useFocusedLoad } from './server-calls.ts'

test('an action that ends after a change of view reloads the view that is shown', async () => {
  await openLibrary()
  const peer = await startBookOrbit()
  onTestFinished(() => peer.stop())
  const { serverUuid } = await addBookOrbitServer(peer)
  const shown = sharedValue('waiting')
  let reloadLater: (() => Promise<void>) | undefined
  function Page() {
    const view = shown.use()
    const { data, reload } = useFocusedLoad(
      serverUuid,
      useCallback(async () => view, [view]),
    )
    return <button onClick={() => (reloadLater = reload)}>{data}</button>
  }
  renderPages({ './index.tsx': { default: Page } })
  ;(await screen.findByText('waiting')).click()
  act(() => shown.set('closed'))
  await screen.findByText('closed')
  await act(() => reloadLater!())
  expect(screen.getByRole('button').textContent).toBe('closed')
})
