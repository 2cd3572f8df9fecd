import type { PlayerTrack } from '#app/lib/publication/player-track.ts'
import { emitNativeEvent, onNativeEvent } from '#app/platform/bridge/native-events.ts'
import { noticeSleep, onWake } from '#app/platform/wake.ts'
import { addressOf, findAddresses } from './addresses.ts'
import { setBuffering, reportBuffered } from './buffering.ts'
import { canSeek, close, createDeck, type Deck, knowsItsEnd, open, untilLoaded, voiceDeck } from './deck.ts'
import { isCutOff, messageOf, reasonOf, retryDelay, type TroubleReason } from './errors.ts'
import { liftVoice, openMixer, suspendMixerSoon } from './mixer.ts'
import type { Place } from './places.ts'

/** Once playback has worked for this many seconds, earlier failures no longer count. */
const recoveredAfterSeconds = 5
const loadAheadSeconds = 30
/** The time from `play()` to the first sound. The next track is started this much earlier. */
const startDelayMs = 20
const slowAfterMs = 10_000

const untilOnline = (signal: AbortSignal) =>
  new Promise((done) => window.addEventListener('online', done, { once: true, signal }))

/**
 * Plays the loaded tracks without gaps. It has two audio elements: while one plays, the other one loads the next track.
 */
class TrackPlayer {
  /** Always replaced as a whole, so that two lists can be distinguished. */
  tracks: PlayerTrack[] = []
  isPlaying = false
  rate = 1
  /** The current track could not be opened, or broke off for good. */
  isBroken = false
  lastStop = { at: 0, interrupted: false }

  /** The first one plays. */
  private decks: [Deck, Deck] | undefined
  /** The current track, and the second that `currentPlace` last read from its audio element. */
  private place: Place = { index: 0, seconds: 0 }
  private boosted = false
  /** The last track has ended, but the player still counts as playing and waits for the next one. */
  private isOver = false
  /** Books whose later tracks are still being made. */
  private readonly growing = new Set<string>()
  private failures = 0
  private failedAt = 0
  /** Increased by every command, so that work for an earlier one can tell that it is out of date. */
  private command = 0
  private handOver: ReturnType<typeof setTimeout> | undefined
  private silence: ReturnType<typeof setTimeout> | undefined

  debugInfo() {
    const { element } = this.decks?.[0] ?? {}
    return {
      place: this.currentPlace(),
      playing: this.isPlaying,
      broken: this.isBroken,
      failures: this.failures,
      rate: this.rate,
      boosted: this.boosted,
      paused: element?.paused,
      readyState: element?.readyState,
      networkState: element?.networkState,
      duration: element?.duration,
      error: element?.error?.message,
    }
  }

  private isOpen(deck: Deck | undefined): deck is Deck {
    if (!deck || deck.uri !== this.tracks[this.place.index]?.uri) return false
    return deck.element.readyState > 0 && deck.startsAt === undefined
  }
  currentPlace(): Place {
    const deck = this.decks?.[0]
    // An element that has ended is at the end of its stated length, even if the audio was shorter
    if (this.isOpen(deck) && !deck.element.ended)
      this.place = { ...this.place, seconds: deck.element.currentTime }
    return this.place
  }

  /** Sets the place without opening a track, as most loads are followed by a seek to another one. */
  async load(next: PlayerTrack[], at: Place): Promise<void> {
    this.close()
    const empty = this.tracks
    await findAddresses(next)
    if (this.tracks !== empty) return
    this.tracks = next
    this.place = at
  }
  /** Replaces the book's list of tracks; playback goes on. */
  async extend(next: PlayerTrack[]): Promise<void> {
    const before = this.tracks
    await findAddresses(next)
    if (this.tracks !== before) return
    const { index, seconds } = this.currentPlace()
    const same = next.findIndex(({ relativeUri }) => relativeUri === before[index]?.relativeUri)
    this.tracks = next
    this.place = { index: Math.max(0, same), seconds: same < 0 ? 0 : seconds }
    // As when the episode that plays as a stream was downloaded
    if (this.decks?.[0].uri && next[same] && next[same].uri !== this.decks[0].uri)
      await this.moveTo(this.place)
    // The listener was waiting for the next track
    const track = next[same + 1]
    if (!this.isOver || !track) return
    if (this.isPlaying) return this.playNext(track)
    this.place = { index: same + 1, seconds: 0 }
    this.isOver = false
    emitNativeEvent('trackChanged', { track, position: 0 })
  }
  private get isGrowing() {
    return this.growing.has(this.tracks[0]?.bookUuid ?? '')
  }
  /**
   * At the last track's end, a growing book waits for the next one. When it grows no more, that was the end of the
   * book.
   */
  setGrowing(bookUuid: string, grows: boolean): void {
    if (grows) this.growing.add(bookUuid)
    else this.growing.delete(bookUuid)
    if (this.isPlaying && this.isOver && !this.isGrowing) this.finish()
  }
  private waitForNextTrack() {
    this.isOver = true
    setBuffering(true)
    this.reportError('growing', true)
  }
  /** Stops, and lets go of the tracks, their files and every timer. Other tracks can be loaded afterwards. */
  close(): void {
    this.pause()
    clearTimeout(this.handOver)
    clearTimeout(this.silence)
    for (const deck of this.decks ?? []) close(deck)
    this.tracks = []
    this.place = { index: 0, seconds: 0 }
    this.isBroken = this.isOver = false
  }

  private createPlayerDeck(): Deck {
    const deck = createDeck()
    const { element } = deck
    const listen = (event: string, run: () => void) =>
      element.addEventListener(event, () => {
        if (deck === this.decks?.[0] && deck.uri) run()
      })
    listen('loadedmetadata', () => {
      if (this.place.seconds < 1 || canSeek(deck)) return
      // Otherwise the start of the other track would be stored as the book's position
      close(deck)
      if (this.isPlaying) this.giveUp('fixed')
    })
    listen('timeupdate', () => this.onTimeUpdate(deck))
    // For a local file, how far it is loaded doesn't matter
    listen('progress', () => !deck.uri.startsWith('file:') && reportBuffered(element))
    // The event can come after a pause, as when the sleep timer ends with a file
    listen('waiting', () => this.isPlaying && setBuffering(true))
    listen('playing', () => {
      this.isBroken = false
      setBuffering(false)
    })
    listen('pause', () => {
      // The system paused it, as for a call or unplugged headphones
      if (this.isPlaying && element.paused && !element.ended) this.stop(true)
    })
    listen('ended', () => this.onEnded(deck))
    listen('error', () => void this.onError())
    return deck
  }

  /**
   * Safari starts a sound more than a few seconds after a click only if its elements were used during one. So this uses
   * them in the first click: audio that is made or downloaded first can then play when it is ready.
   */
  useElementsInFirstClick(): void {
    if (!navigator.vendor?.startsWith('Apple')) return
    const use = (element: HTMLAudioElement) => {
      void element.play().catch(() => {})
      element.pause()
    }
    const useAll = () => {
      use(voiceDeck().element)
      if (this.isPlaying) return
      this.decks ??= [this.createPlayerDeck(), this.createPlayerDeck()]
      for (const { element } of this.decks) use(element)
      this.openOutput()
      suspendMixerSoon()
    }
    addEventListener('click', useAll, { capture: true, once: true })
  }

  private openOutput() {
    openMixer(
      this.decks!.map(({ element }) => element),
      this.boosted,
    )
  }

  /** Brings the first deck to this place, and opens its track if need be. */
  private openAt(to: Place) {
    this.command++
    this.place = to
    this.isOver = false
    const { uri } = this.tracks[to.index]!
    this.decks ??= [this.createPlayerDeck(), this.createPlayerDeck()]
    const { decks } = this
    if (decks[0].uri !== uri && decks[1].uri === uri) {
      decks.reverse()
      const { element } = decks[1]
      // Lets the last words of a track finish while the next one begins
      if (!(element.duration - element.currentTime < 0.1)) element.pause()
    }
    const [deck] = decks
    const { element } = deck
    if (deck.uri !== uri || element.error) {
      open(deck, uri, this.rate)
      this.isBroken = false
    }
    // An element at its very end would start again
    const last = element.readyState ? Math.max(0, element.duration - 0.05) : Infinity
    const seconds = Math.min(to.seconds, last)
    deck.startsAt = element.readyState ? undefined : seconds
    if (element.readyState && element.currentTime !== seconds) {
      if (canSeek(deck)) element.currentTime = seconds
      else this.reportError('fixed', false)
    }
    // Opens the audio output in advance; otherwise the first half second would be missing
    if (!this.isPlaying && navigator.userActivation?.hasBeenActive) {
      this.openOutput()
      suspendMixerSoon()
    }
  }

  async moveTo(to: Place): Promise<void> {
    const { index } = this.place
    this.openAt(to)
    if (this.isPlaying) this.start()
    this.reportTrack(index)
    if (this.isPlaying) await untilLoaded(this.decks![0])
  }
  private reportTrack(before: number) {
    const { index, seconds } = this.place
    if (index !== before) emitNativeEvent('trackChanged', { track: this.tracks[index]!, position: seconds })
  }
  /** Moves the paused player, and loads no audio: at most one of many pages that it follows will be played. */
  waitAt(to: Place): void {
    const { index } = this.currentPlace()
    this.command++
    this.place = to
    this.isOver = false
    if (this.decks) this.decks[0].startsAt = to.seconds
    this.reportTrack(index)
  }

  private start() {
    const command = this.command
    const { element } = this.decks![0]
    this.openOutput()
    // An interrupted start is no error, and a file that can't be played sends an event of its own
    element.play().catch((error: Error) => {
      if (error.name === 'NotAllowedError' && command === this.command) this.giveUp('notAllowed')
    })
    return !element.paused
  }
  play(): void {
    // Otherwise it would look as if it had played while the computer was asleep
    noticeSleep()
    if (this.isPlaying || !this.tracks.length) return
    this.failures = 0
    if (this.isOver && this.isGrowing) {
      this.setPlaying(true)
      return this.waitForNextTrack()
    }
    this.openAt(this.isOver ? { index: 0, seconds: 0 } : this.currentPlace())
    if (this.start()) this.setPlaying(true)
  }
  pause(): void {
    this.command++
    if (this.isPlaying) this.stop(false)
  }
  private stop(interrupted: boolean, at = Date.now()) {
    this.currentPlace()
    this.lastStop = { at, interrupted }
    this.setPlaying(false)
    this.decks![0].element.pause()
    suspendMixerSoon()
    setBuffering(false)
  }
  /** The time at which playback stopped, which decides how far "play" goes back. 0 for no rewind. */
  setLastStop(at: number): void {
    this.lastStop = { at, interrupted: false }
  }
  private setPlaying(now: boolean) {
    if (this.isPlaying === now) return
    this.isPlaying = now
    emitNativeEvent('isPlayingChanged', { isPlaying: now })
  }

  setRate(next: number): void {
    this.rate = next
    clearTimeout(this.handOver)
    for (const { element } of this.decks ?? []) element.defaultPlaybackRate = element.playbackRate = next
  }
  setBoost(on: boolean): void {
    this.boosted = on
    liftVoice(on)
  }

  /**
   * Pauses a book that was playing when the computer went to sleep, so that it doesn't continue by itself afterwards.
   */
  startSleepWatch(): void {
    onWake((since) => this.isPlaying && since < Date.now() && this.stop(true, since))
  }
  /** Called four times a second by the audio element, also on a hidden page, whose timers the browser slows down. */
  private onTimeUpdate(deck: Deck) {
    noticeSleep()
    const { element } = deck
    if (element.seeking || element.ended || !this.isOpen(deck)) return
    const position = this.currentPlace().seconds
    if (Math.abs(position - this.failedAt) > recoveredAfterSeconds) this.failures = 0
    emitNativeEvent('positionChanged', { position })
    const next = this.tracks[this.place.index + 1]
    const left = (element.duration - position) / this.rate
    if (!this.isPlaying || !next || left > loadAheadSeconds) return
    const [, waiting] = this.decks!
    if (waiting.uri !== next.uri) open(waiting, next.uri, this.rate)
    else if (left < 0.6 && waiting.element.readyState > 2 && knowsItsEnd(deck)) {
      clearTimeout(this.handOver)
      const command = this.command
      this.handOver = setTimeout(
        () => command === this.command && this.playNext(next),
        left * 1000 - startDelayMs,
      )
    }
  }
  private playNext(track: PlayerTrack) {
    this.openAt({ index: this.place.index + 1, seconds: 0 })
    this.start()
    emitNativeEvent('trackChanged', { track, position: 0 })
  }
  private onEnded(deck: Deck) {
    if (!this.isPlaying) return
    const { index, seconds } = this.place
    if (isCutOff(deck.uri, deck.declared, seconds)) {
      deck.element.currentTime = seconds
      return this.giveUp('damaged')
    }
    const next = this.tracks[index + 1]
    if (next) return this.playNext(next)
    if (this.isGrowing) return this.waitForNextTrack()
    this.finish()
  }
  private finish() {
    this.stop(false)
    this.isOver = true
    emitNativeEvent('playbackEnded', undefined)
  }

  private reportError(reason: TroubleReason, retrying: boolean) {
    const { bookUuid, relativeUri } = this.tracks[this.place.index]!
    const position = this.currentPlace().seconds
    const message = messageOf(reason, retrying)
    emitNativeEvent('playbackFailed', { reason, message, retrying, bookUuid, relativeUri, position })
  }
  private giveUp(reason: TroubleReason) {
    this.isBroken = reason !== 'notAllowed'
    if (this.isPlaying) this.stop(true)
    this.reportError(reason, false)
  }
  /** Notices when the sound stops without an error, as a server may just send nothing. */
  startSilenceWatch(): void {
    onNativeEvent('bufferingChanged', ({ isBuffering }) => {
      clearTimeout(this.silence)
      if (isBuffering)
        this.silence = setTimeout(
          () => this.failures < 2 && !this.isOver && this.reportError('slow', true),
          slowAfterMs,
        )
    })
  }
  /** Finds out why the track stopped, and continues at the same second as soon as possible. */
  private async onError() {
    // Servers end the connection after a long pause: the next "play" opens the track again
    if (!this.isPlaying) return
    const command = this.command
    const [{ element, uri }] = this.decks!
    const error = element.error?.code
    const at = this.currentPlace()
    // The browser's cache would answer for a server that is gone
    const asked: RequestInit = { headers: { range: 'bytes=0-0' }, cache: 'no-store' }
    const answer = await fetch(addressOf(uri), asked).catch(() => null)
    void answer?.body?.cancel()
    if (command !== this.command) return
    const reason = reasonOf(answer?.status, error)
    const wait = retryDelay(reason, this.failures)
    if (wait === null) return this.giveUp(reason)
    this.failedAt = at.seconds
    if (this.failures++ === 1) this.reportError(reason, true)
    setBuffering(true)
    const waited = new AbortController()
    await Promise.race([new Promise((done) => setTimeout(done, wait)), untilOnline(waited.signal)])
    waited.abort()
    if (command !== this.command) return
    this.openAt(at)
    this.start()
  }
}

export const trackPlayer = new TrackPlayer()
