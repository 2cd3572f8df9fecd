/** A few milliseconds of sound. `hertz` is 0 for silence. */
type Heard = { at: number; hertz: number }
declare global {
  /** The sound that the page has played, with times of its own clock. */
  var heard: Heard[]
}
globalThis.heard = []

// Runs in the page before its first sound, and records what is sent to the loudspeaker
type Connect = (this: AudioNode, to: AudioNode) => AudioNode
// oxlint-disable-next-line typescript/unbound-method -- each call says whose it is
const connect = AudioNode.prototype.connect as Connect
const taps = new WeakMap<BaseAudioContext, ScriptProcessorNode>()
function tapOf(context: AudioContext) {
  const tap = context.createScriptProcessor(256, 1, 1)
  tap.onaudioprocess = ({ inputBuffer, playbackTime }) => {
    const samples = inputBuffer.getChannelData(0)
    const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
    const crossings = samples.filter((one, at) => at && one * samples[at - 1]! < 0).length
    heard.push({
      at: performanceTime + (playbackTime - contextTime) * 1000,
      // Two crossings for each wave
      hertz: samples.some((one) => Math.abs(one) > 0.01) ? (crossings / 2 / 256) * context.sampleRate : 0,
    })
  }
  connect.call(tap, context.destination)
  taps.set(context, tap)
  return tap
}
AudioNode.prototype.connect = function (this: AudioNode, to: AudioNode) {
  const context = this.context as AudioContext
  if (to === context.destination) connect.call(this, taps.get(context) ?? tapOf(context))
  return connect.call(this, to)
} as typeof AudioNode.prototype.connect
