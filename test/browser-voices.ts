import { onTestFinished, vi } from 'vitest'

/** Gives the browser a voice for each language, such as "en-GB", until the test ends. */
export function installBrowserVoices(...languages: string[]): void {
  const voices = languages.map((lang) => ({ voiceURI: lang, name: lang, lang, localService: true }))
  vi.stubGlobal('speechSynthesis', { getVoices: () => voices })
  onTestFinished(() => void vi.unstubAllGlobals())
}
