import type { SpeechRecognition } from '#app/platform/speech/recognition.ts'

/**
 * Replaces the device's recognizer, and returns the new one. It recognises "Second 10 has come." at second 10, and so
 * on every five seconds. The function uses nothing from outside, so that a browser test can run it in the page.
 */
export function installScriptedRecognizer(): SpeechRecognition {
  const stored = new Set<string>()
  const minutesOf = (from: number, to: number) =>
    Array.from({ length: Math.ceil((to - from) / 60) }, (_, index) => from / 60 + index)
  const wordsOf = (minute: number) =>
    Array.from({ length: 12 }, (_, index) => minute * 60 + index * 5).flatMap((second) =>
      ['Second', `${second}`, 'has', 'come.'].map((t, at) => ({ t, s: second + at, e: second + at + 0.9 })),
    )
  const chunksOf = (tracks: { trackKey: string; duration: number }[]) =>
    tracks.flatMap(({ trackKey, duration }) =>
      minutesOf(0, duration).map((minute) => `${trackKey}:${minute}`),
    )
  const done = async () => {}
  const unscripted = () => Promise.reject(new Error('not scripted'))

  const recognizer: SpeechRecognition = {
    isSupported: async () => true,
    speechModelStatus: async () => 'installed',
    async ensureTranscript({ trackKey, from, to, maxChunks }) {
      if (maxChunks) stored.add(`${trackKey}:${from / 60}`)
      const minutes = minutesOf(from, to).filter((minute) => stored.has(`${trackKey}:${minute}`))
      return { words: minutes.flatMap(wordsOf), missingChunks: 0, transcribedChunks: maxChunks }
    },
    async transcribeBook(job) {
      for (const chunk of chunksOf(job.tracks)) stored.add(chunk)
      return { outcome: 'finished', ...(await recognizer.bookTranscriptProgress(job)) }
    },
    async bookTranscriptProgress({ tracks }) {
      const chunks = chunksOf(tracks)
      return { stored: chunks.filter((chunk) => stored.has(chunk)).length, total: chunks.length }
    },
    ensureRange: async ({ relativeUrl, from }) => ({
      clips: [
        {
          relativeUrl,
          fragmentId: `linked-${from}`,
          start: from,
          end: from + 60,
          duration: 60,
          locator: {
            href: 'one.xhtml',
            type: 'application/xhtml+xml',
            text: { highlight: `Second ${from}` },
          },
        },
      ],
      missingChunks: 0,
      transcribedChunks: 1,
      unmatchedChunks: 0,
      transcribeSeconds: 0,
      stats: { anchoredWords: 2, interpolatedWords: 0, spanWords: 2 },
    }),
    locate: async () => null,
    streamFileLength: unscripted,
    downloadSpeechModel: done,
    stopSpeechModelDownload: done,
    cancelTranscript: done,
    queueBookTranscript: done,
    renameTracks: done,
    clearBookTranscript: done,
    cancel: done,
    forget: done,
    scheduleBackgroundFill: done,
  }
  globalThis.optionalModules = { ...globalThis.optionalModules, linkedReadalongNative: recognizer }
  return recognizer
}
