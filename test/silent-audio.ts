/**
 * Replaces a browser's audio element. It plays in silence, so that tests of the player don't need a browser. The sound
 * itself is tested in a browser.
 */
class SilentAudio extends EventTarget {
  src = ''
  preload = ''
  error = null
  ended = false
  seeking = false
  readyState = 4
  duration = Infinity
  buffered = { length: 0 }
  seekable = { length: 1, end: () => Infinity }
  defaultPlaybackRate = 1
  playbackRate = 1
  #from = 0
  #since: number | undefined
  #ticking: NodeJS.Timeout | undefined

  get paused() {
    return this.#since === undefined
  }
  get currentTime() {
    const passed = this.#since === undefined ? 0 : (performance.now() - this.#since) / 1000
    return this.#from + passed * this.playbackRate
  }
  set currentTime(seconds: number) {
    this.#from = seconds
    if (!this.paused) this.#since = performance.now()
  }
  async play() {
    this.#since ??= performance.now()
    clearInterval(this.#ticking)
    this.#ticking = setInterval(() => this.dispatchEvent(new Event('timeupdate')), 250).unref()
    this.dispatchEvent(new Event('playing'))
  }
  pause() {
    this.#from = this.currentTime
    this.#since = undefined
    clearInterval(this.#ticking)
  }
  load() {
    this.pause()
    this.#from = 0
  }
  removeAttribute() {
    this.src = ''
  }
}
Object.assign(globalThis, { Audio: SilentAudio })
