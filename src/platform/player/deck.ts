import { addressOf } from './addresses.ts'

/** An audio element and the track that it has open. */
export type Deck = {
  element: HTMLAudioElement
  /** Empty when there is none. */
  uri: string
  /** What the file says of its own length before it has ended. */
  declared: number
}

export function createDeck(): Deck {
  const element = new Audio()
  element.preload = 'auto'
  const deck = { element, uri: '', declared: Number.NaN }
  element.addEventListener('loadedmetadata', () => (deck.declared = element.duration))
  return deck
}

export function open(deck: Deck, uri: string, rate: number): void {
  deck.uri = uri
  deck.declared = Number.NaN
  deck.element.defaultPlaybackRate = rate
  deck.element.src = addressOf(uri)
}
export function close(deck: Deck): void {
  deck.uri = ''
  deck.element.removeAttribute('src')
  deck.element.load()
}

/** Of other files the browser guesses the length, and a guess must not cut off a track's last words. */
export const knowsItsEnd = ({ uri }: Deck): boolean =>
  /\.(m4a|m4b|mp4|ogg|oga|opus|flac|wav)(\?|#|$)|^file:.*\.(mp3|aac)$/i.test(uri)

/** A stream of unknown length can only be heard from its start. */
export const canMove = ({ element: { seekable } }: Deck): boolean =>
  seekable.length > 0 && seekable.end(seekable.length - 1) > 0

/** Resolves once the new place can be heard, or after a second: a slow server must not hold up the next seek. */
export const arrival = ({ element }: Deck): Promise<void> =>
  new Promise((done) => {
    const heard = new AbortController()
    const finish = () => {
      clearTimeout(timer)
      heard.abort()
      done()
    }
    const look = () => element.readyState >= 2 && !element.seeking && finish()
    const timer = setTimeout(finish, 1000)
    for (const event of ['seeked', 'canplay', 'playing'])
      element.addEventListener(event, look, { signal: heard.signal })
    element.addEventListener('error', finish, { signal: heard.signal })
    look()
  })
