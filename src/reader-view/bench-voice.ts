/** Letters that are read aloud in a second. */
const pace = 15

function voiceFor(language: string) {
  const voices = globalThis.speechSynthesis?.getVoices() ?? []
  const [code] = language.toLowerCase().split('-')
  // others send the book's text to a server
  return voices.find(({ lang, localService }) => localService && lang.toLowerCase().startsWith(code!))
}

/** Says it with a voice of the device. Where there is none, it takes as long as reading it would. */
export function say(text: string, language: string, signal: AbortSignal): Promise<void> {
  const voice = voiceFor(language)
  return new Promise<void>((done) => {
    if (signal.aborted) return done()
    signal.addEventListener('abort', () => done(), { once: true })
    const wait = () => setTimeout(done, Math.max(1200, (text.length / pace) * 1000))
    if (!voice) return void wait()
    const words = new SpeechSynthesisUtterance(text)
    words.voice = voice
    words.lang = voice.lang
    words.addEventListener('end', () => done())
    words.addEventListener('error', () => signal.aborted || wait())
    signal.addEventListener('abort', () => speechSynthesis.cancel(), { once: true })
    speechSynthesis.speak(words)
  })
}
