import { once } from 'es-toolkit/function'
import { addressOf } from './addresses.ts'

/** An audio element and the track that it has open. */
export type Deck = {
  element: HTMLAudioElement
  /** Empty when no track is open. */
  uri: string
  /** The length that the file states, read before it has ended. */
  declared: number
  /** Where the track begins once it has loaded: Safari doesn't play on from a time that is set before. */
  startsAt?: number
}

/** Plays all that a neural voice reads aloud at another speed than its own, one piece after the other. */
export const voiceDeck = once(createDeck)

export function createDeck(): Deck {
  const element = new Audio()
  element.preload = 'auto'
  const deck: Deck = { element, uri: '', declared: Number.NaN }
  element.addEventListener('loadedmetadata', () => {
    deck.declared = element.duration
    if (deck.startsAt && canSeek(deck)) element.currentTime = deck.startsAt
    deck.startsAt = undefined
  })
  return deck
}

export function open(deck: Deck, uri: string, rate: number): void {
  deck.uri = uri
  deck.declared = Number.NaN
  deck.startsAt = undefined
  deck.element.defaultPlaybackRate = rate
  deck.element.src = addressOf(uri)
}
export function close(deck: Deck): void {
  deck.uri = ''
  deck.element.removeAttribute('src')
  deck.element.load()
}

/**
 * Whether the length is certain. For other files the browser guesses it, and a guess must not cut off a track's last
 * words.
 */
export const knowsItsEnd = ({ uri }: Deck): boolean =>
  /\.(m4a|m4b|mp4|ogg|oga|opus|flac|wav)(\?|#|$)|^file:.*\.(mp3|aac)$/i.test(uri)

/** Whether the track can seek. A stream of unknown length only plays from its start. */
export const canSeek = ({ element: { seekable } }: Deck): boolean =>
  seekable.length > 0 && seekable.end(seekable.length - 1) > 0

/**
 * Resolves when the audio at the new place is loaded, or after a second, so that a slow server doesn't hold up the next
 * seek.
 */
export const untilLoaded = ({ element }: Deck): Promise<void> =>
  new Promise((done) => {
    const listening = new AbortController()
    const finish = () => {
      clearTimeout(timer)
      listening.abort()
      done()
    }
    const check = () => element.readyState >= 2 && !element.seeking && finish()
    const timer = setTimeout(finish, 1000)
    for (const event of ['seeked', 'canplay', 'playing'])
      element.addEventListener(event, check, { signal: listening.signal })
    element.addEventListener('error', finish, { signal: listening.signal })
    check()
  })
