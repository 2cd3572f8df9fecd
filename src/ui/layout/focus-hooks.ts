import { IsFocusedContext } from 'expo-router/build/react-navigation/core/useIsFocused'
import { use, useEffect, useState, useSyncExternalStore } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'
import { createBackgroundGrace } from './background-grace.ts'

/** Returns the interval only while the screen is visible, else 0, which means no polling. */
const foregroundPollInterval = (intervalMs: number, focused: boolean, active: boolean) =>
  focused && active ? intervalMs : 0

/** Returns whether the screen is in front. True outside of any screen. */
export const useIsFocused = () => use(IsFocusedContext) ?? true

const isActive = () => appState() === 'active'
const isNotBackground = () => appState() !== 'background'

export const useForegroundPollInterval = (intervalMs: number) =>
  foregroundPollInterval(intervalMs, useIsFocused(), useSyncExternalStore(onAppState, isActive))

export const useIsNotBackground = () => useSyncExternalStore(onAppState, isNotBackground)

/** Like `useIsNotBackground`, but ignores periods shorter than the grace; see `createBackgroundGrace`. */
export function useIsNotBackgroundWithGrace(graceMs: number) {
  const [present, setPresent] = useState(isNotBackground)
  useEffect(() => {
    const grace = createBackgroundGrace({ graceMs, setPresent })
    const follow = () => {
      if (!isNotBackground()) grace.background(Date.now())
      // A screen that opened in the background hasn't been reported as visible yet
      else if (grace.foreground(Date.now())) setPresent(true)
    }
    if (!isNotBackground()) grace.background(Date.now())
    const stop = onAppState(follow)
    return () => {
      stop()
      grace.dispose()
    }
  }, [graceMs])
  return present
}

/** Returns false until the script thread has first been idle. Render expensive parts of a screen after that. */
export function useAfterInteractions() {
  const [idle, setIdle] = useState(false)
  useEffect(() => deferUntilSettled(() => setIdle(true), { minDelayMs: 0 }), [])
  return idle
}
