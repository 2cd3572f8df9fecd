import { lazy, Suspense } from 'react'
import { cloudRestore } from './restore-state.ts'

const RestoreModal = lazy(async () => ({
  default: (await import('./restore-modal.tsx')).RestoreFromICloudModal,
}))

/** Shows a restore from the cloud over whichever screen started it. */
export function RestoreFromICloudHost() {
  const state = cloudRestore.useValue()
  return state.kind === 'idle' ? null : (
    <Suspense>
      <RestoreModal state={state} />
    </Suspense>
  )
}
