/** Letters that are read aloud in a second. */
const pace = 15

function voiceFor(language: string) {
  const voices = globalThis.speechSynthesis?.getVoices() ?? []
  const [code] = language.toLowerCase().split('-')
  // others send the book's text to a server
  return voices.find(({ lang, localService }) => localService && lang.toLowerCase().startsWith(code!))
}

/** Seconds, unless it is broken off. */
export const wait = (seconds: number, signal: AbortSignal): Promise<void> =>
  new Promise((done) => {
    setTimeout(done, seconds * 1000)
    signal.addEventListener('abort', () => done(), { once: true })
  })

/** Says it with a voice of the device. Where there is none, it takes as long as reading it would. */
export async function say(text: string, language: string, signal: AbortSignal): Promise<void> {
  const voice = voiceFor(language)
  const isSaid =
    voice &&
    !signal.aborted &&
    (await new Promise<boolean>((done) => {
      const words = new SpeechSynthesisUtterance(text)
      words.voice = voice
      words.lang = voice.lang
      words.addEventListener('end', () => done(true))
      words.addEventListener('error', () => done(false))
      signal.addEventListener('abort', () => speechSynthesis.cancel(), { once: true })
      speechSynthesis.speak(words)
    }))
  if (!isSaid && !signal.aborted) await wait(Math.max(1.2, text.length / pace), signal)
}
