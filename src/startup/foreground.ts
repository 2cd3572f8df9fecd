import { appState, onAppState } from '#app/platform/app-state.ts'
import { appBackgrounded, appForegrounded, migrationsComplete } from '#app/store/actions.ts'
import { onAction } from '#app/store/listening.ts'

let installed = false

export function startForegroundListeners(): void {
  // Started only now: the listeners of these actions need a migrated library
  onAction(migrationsComplete, (_, { dispatch }) => {
    if (installed) return
    installed = true
    let inBackground = appState() === 'background'
    onAppState((state) => {
      if (state === 'background') {
        inBackground = true
        dispatch(appBackgrounded())
      } else if (state === 'active' && inBackground) {
        inBackground = false
        dispatch(appForegrounded())
      }
    })
  })
}
