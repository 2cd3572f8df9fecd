import type { Encoded } from '#app/platform/bridge/wire.ts'

/** An answer that is encoded already, so that it is passed on to the page without being parsed. */
export class EncodedAnswer {
  readonly encoded: Encoded
  constructor(encoded: Encoded) {
    this.encoded = encoded
  }
}
