import { omit } from 'es-toolkit/object'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { SpeakModule } from '#app/platform/speech/speak.ts'
import type { SpeakVoice } from '#app/platform/speech/voices.ts'
import { chunkBlocks, type ChunkOptions, type SpeakSentence } from './chunking.ts'
import { droppable, planRunAhead, skipTarget, type SpeakSnapshot } from './run-ahead.ts'

type SpeakSessionOptions = ChunkOptions & {
  bookUuid: string
  startLocator: Locator
  fromSelection?: boolean
  voice: SpeakVoice
}
export type SpeakCallbacks = {
  onStarted: (started: { engine: string; voiceName: string }) => void
  onSentence: (locator: Locator) => void
  onPlayingChanged: (playing: boolean) => void
  onEnded: () => void
  onFailed: (message: string) => void
}
export type SessionModule = Omit<SpeakModule, 'addListener' | 'isEngineAvailable' | 'describeBook'>

const BLOCKS_PER_READ = 8
const MAX_CONSECUTIVE_FAILURES = 3
const NOT_LOADED = 'The next chapter isn’t loaded. Open it to read on.'

/** Reads an open book aloud. Keeps the speech module a few sentences ahead of the voice. */
export class SpeakSession {
  private nextId = 0
  private playingIndex = -1
  private sentCount = 0
  private finishedCount = 0
  private textDone = false
  /** The chapter after the text that was read so far isn't loaded. */
  private isUnloaded = false
  private consecutiveFailures = 0
  private paused = false
  private stopped = false
  private ended = false
  private pumping: Promise<void> | null = null
  private pumpAgain = false
  private sentences: SpeakSentence[] = []
  /** The ids of the queued sentences. Reports with other ids are from before a skip or a stop. */
  private readonly inFlight = new Set<string>()
  private readonly native: SessionModule
  private readonly options: SpeakSessionOptions
  private readonly callbacks: SpeakCallbacks

  constructor(native: SessionModule, options: SpeakSessionOptions, callbacks: SpeakCallbacks) {
    this.native = native
    this.options = options
    this.callbacks = callbacks
  }

  async start(): Promise<void> {
    const { bookUuid, startLocator, fromSelection = false, voice } = this.options
    try {
      await this.native.openText(bookUuid, startLocator, fromSelection)
      if (this.stopped) return
      const started = await this.native.start(voice)
      if (this.stopped) return
      this.callbacks.onStarted(started)
      await this.pump()
      if (!this.sentences.length && this.textDone) await this.fail('There is no text to read from here.')
    } catch (error) {
      await this.fail(syncErrorMessage(error))
    }
  }

  handleSentenceStarted(id: string): void {
    const index = this.inFlight.has(id) ? this.indexOf(id) : -1
    if (index < 0) return
    this.playingIndex = index
    this.finishedCount = Math.max(this.finishedCount, index)
    this.consecutiveFailures = 0
    this.callbacks.onSentence(this.sentences[index]!.locator)
    void this.pump()
  }

  handleSentenceFinished(id: string, failed = false, message = 'The voice could not read this text.'): void {
    const index = this.inFlight.delete(id) ? this.indexOf(id) : -1
    if (index < 0) return
    this.finishedCount = Math.max(this.finishedCount, index + 1)
    if (failed && ++this.consecutiveFailures >= MAX_CONSECUTIVE_FAILURES) void this.fail(message)
    else void this.pump()
  }

  handleSystemPlayingChanged(playing: boolean): void {
    if (this.stopped) return
    this.paused = !playing
    this.callbacks.onPlayingChanged(playing)
  }

  async pause(): Promise<void> {
    if (this.stopped || this.paused) return
    this.handleSystemPlayingChanged(false)
    await this.native.pause()
  }

  async resume(): Promise<void> {
    if (this.stopped || !this.paused) return
    this.handleSystemPlayingChanged(true)
    await this.native.resume()
  }

  /** Skips whole sentences. A paused session resumes. */
  async skip(delta: number): Promise<void> {
    await this.pumping
    await this.restartAt(skipTarget(this.snapshot(), delta), true)
  }

  /** Sets the rate. The current sentence is spoken again. */
  async setRate(rate: number): Promise<void> {
    await this.pumping
    if (this.stopped) return
    await this.native.setRate(rate)
    await this.restartAt(skipTarget(this.snapshot(), 0), false)
  }

  async stop(release = true): Promise<void> {
    if (this.stopped) return
    this.stopped = true
    this.inFlight.clear()
    this.sentences = []
    await this.native.stop(release)
  }

  private snapshot(): SpeakSnapshot {
    const { playingIndex, sentCount, finishedCount, textDone } = this
    return { total: this.sentences.length, playingIndex, sentCount, finishedCount, textDone }
  }

  private indexOf(id: string): number {
    return this.sentences.findIndex((sentence) => sentence.id === id)
  }

  private async restartAt(index: number | null, resume: boolean): Promise<void> {
    if (index === null || this.stopped) return
    this.inFlight.clear()
    await this.native.clearQueue()
    if (this.stopped) return
    this.playingIndex = index - 1
    this.finishedCount = index
    this.sentCount = index
    this.callbacks.onSentence(this.sentences[index]!.locator)
    if (resume) await this.resume()
    await this.pump()
  }

  /** Queues the next sentences. Only one call runs at a time; another call makes it continue. */
  private pump(): Promise<void> {
    if (this.pumping) this.pumpAgain = true
    return (this.pumping ??= this.runPump())
  }

  private async runPump(): Promise<void> {
    try {
      do {
        this.pumpAgain = false
        await this.pumpOnce()
      } while (this.pumpAgain && !this.stopped)
    } catch (error) {
      await this.fail(syncErrorMessage(error))
    } finally {
      this.pumping = null
    }
  }

  private async pumpOnce(): Promise<void> {
    while (!this.stopped && planRunAhead(this.snapshot()).needText) {
      const { blocks, done, isUnloaded = false } = await this.native.nextBlocks(BLOCKS_PER_READ)
      if (this.stopped) return
      this.isUnloaded = isUnloaded
      if (isUnloaded) break
      const { sentences, nextId } = chunkBlocks(blocks, { ...this.options, firstId: this.nextId })
      this.nextId = nextId
      this.sentences.push(...sentences)
      this.textDone = done
      if (sentences.length) break
    }
    const batch = this.sentences.slice(this.sentCount, planRunAhead(this.snapshot()).sendUpTo)
    if (batch.length) {
      this.sentCount += batch.length
      for (const { id } of batch) this.inFlight.add(id)
      await this.native.enqueue(batch.map((sentence) => omit(sentence, ['locator'])))
    }
    if (this.stopped) return
    this.dropPlayed()
    // The next chapter may load until its turn comes. Otherwise the book isn't read to its end
    if (this.isUnloaded) {
      if (this.finishedCount >= this.sentences.length) await this.fail(NOT_LOADED)
      return
    }
    const { finished, needText } = planRunAhead(this.snapshot())
    if (finished && !this.ended && this.sentences.length) {
      this.ended = true
      this.callbacks.onEnded()
    }
    if (needText) this.pumpAgain = true
  }

  private dropPlayed(): void {
    const count = droppable(this.snapshot())
    this.sentences.splice(0, count)
    this.playingIndex -= count
    this.sentCount -= count
    this.finishedCount -= count
  }

  private async fail(message: string): Promise<void> {
    if (this.stopped) return
    this.callbacks.onFailed(message)
    await this.stop()
  }
}
