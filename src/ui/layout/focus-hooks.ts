import { useFocusEffect } from 'expo-router'
import { useCallback, useEffect, useState, useSyncExternalStore } from 'react'
import { deferUntilSettled } from '#app/core/idle.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'
import { createBackgroundGrace } from './background-grace.ts'

/** Polls only what can be seen: 0 means no polling. */
export const foregroundPollInterval = (intervalMs: number, focused: boolean, active: boolean) =>
  focused && active ? intervalMs : 0

/** Whether the screen is in front; true from its first render on. */
export function useIsFocused() {
  const [focused, setFocused] = useState(true)
  useFocusEffect(
    useCallback(() => {
      setFocused(true)
      return () => setFocused(false)
    }, []),
  )
  return focused
}

const isActive = () => appState() === 'active'
const isNotBackground = () => appState() !== 'background'

export const useForegroundPollInterval = (intervalMs: number) =>
  foregroundPollInterval(intervalMs, useIsFocused(), useSyncExternalStore(onAppState, isActive))

export const useIsNotBackground = () => useSyncExternalStore(onAppState, isNotBackground)

/** Like `useIsNotBackground`, but overlooks stays shorter than the grace; see `createBackgroundGrace`. */
export function useIsNotBackgroundWithGrace(graceMs: number) {
  const [present, setPresent] = useState(isNotBackground)
  useEffect(() => {
    const grace = createBackgroundGrace({ graceMs, setPresent })
    const follow = () => {
      if (!isNotBackground()) grace.background(Date.now())
      // Of a screen that opened in the background nobody has said yet that it is seen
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

/** False until the script thread has first been idle: the moment for a screen's costly parts. */
export function useAfterInteractions() {
  const [idle, setIdle] = useState(false)
  useEffect(() => deferUntilSettled(() => setIdle(true), { minDelayMs: 0 }), [])
  return idle
}
