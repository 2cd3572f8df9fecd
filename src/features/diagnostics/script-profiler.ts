import { delay } from 'es-toolkit/promise'
import {
  onStallCaptureChange,
  stallCaptureEnabled,
  writePerfLine,
} from '#app/core/performance/stall-capture.ts'
import { createListeners } from '#app/lib/async/listeners.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { scriptSampler } from '#app/platform/sampler.ts'
import { files } from '#app/platform/storage/files.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'

const MAX_RECORDING_MS = 600_000
const PROFILES_DIR_NAME = 'Profiles'
const NO_SAMPLER = 'This browser has no sampling profiler.'

export type SavedProfile = { name: string; path: string; bytes: number; seconds: number }
export type ProfilerStatus = {
  state: 'idle' | 'recording' | 'saving'
  startedAt: number | null
  error: string | null
  last: SavedProfile | null
}

function profileFileName(date: Date): string {
  const digits = (...parts: number[]) => parts.map((part) => String(part).padStart(2, '0')).join('')
  return `script-${digits(date.getFullYear(), date.getMonth() + 1, date.getDate())}-${digits(date.getHours(), date.getMinutes(), date.getSeconds())}.json`
}

async function saveProfile(profile: string, startedAt: number): Promise<SavedProfile> {
  if (!profile) throw new Error('The profiler returned no data.')
  const now = new Date()
  const name = profileFileName(now)
  const folder = dataDirectory + PROFILES_DIR_NAME
  try {
    await files.makeDirectoryAsync(folder, { intermediates: true })
    await files.writeText(`${folder}/${name}`, profile)
  } catch (error) {
    throw new Error(`could not write the file: ${syncErrorMessage(error)}`, { cause: error })
  }
  const seconds = Math.round((now.getTime() - startedAt) / 1000)
  return { name, path: `Documents/${PROFILES_DIR_NAME}/${name}`, bytes: new Blob([profile]).size, seconds }
}

export function createScriptProfiler(startSampler: ReturnType<typeof scriptSampler>) {
  let status: ProfilerStatus = { state: 'idle', startedAt: null, error: null, last: null }
  let recording: { stopSampler: () => Promise<string>; startedAt: number; release: () => void } | undefined
  const listeners = createListeners()

  function change(fields: Partial<ProfilerStatus>) {
    status = { ...status, ...fields }
    listeners.call()
  }
  function fail(error: unknown) {
    writePerfLine(`[profile] failed: ${syncErrorMessage(error)}`)
    change({ state: 'idle', startedAt: null, error: syncErrorMessage(error) })
  }

  function start(): boolean {
    if (status.state !== 'idle') return false
    try {
      if (!startSampler) throw new Error(NO_SAMPLER)
      const stopSampler = startSampler(MAX_RECORDING_MS)
      const timer = setTimeout(() => void stop(), MAX_RECORDING_MS)
      const stopListening = onStallCaptureChange(() => {
        if (!stallCaptureEnabled()) void stop()
      })
      const release = () => {
        clearTimeout(timer)
        stopListening()
      }
      recording = { stopSampler, startedAt: Date.now(), release }
    } catch (error) {
      fail(error)
      return false
    }
    writePerfLine('[profile] started')
    change({ state: 'recording', startedAt: recording.startedAt, error: null })
    return true
  }

  async function stop(): Promise<SavedProfile | null> {
    if (!recording) return null
    const { stopSampler, startedAt, release } = recording
    recording = undefined
    release()
    change({ state: 'saving' })
    // Lets the screen show "saving" before the main thread is blocked
    await delay(0)
    try {
      const last = await saveProfile(await stopSampler(), startedAt)
      writePerfLine(`[profile] saved ${last.name} ${last.bytes} bytes ${last.seconds}s`)
      change({ state: 'idle', startedAt: null, error: null, last })
      return last
    } catch (error) {
      fail(error)
      return null
    }
  }

  return {
    start,
    stop,
    status: () => status,
    unavailableReason: () => (startSampler ? null : NO_SAMPLER),
    subscribe: listeners.add,
  }
}

export const scriptProfiler = createScriptProfiler(scriptSampler())
