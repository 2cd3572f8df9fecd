import type { Encoded } from '#app/platform/bridge/wire.ts'

/** An answer that is encoded already, so that nothing parses and prints it again on its way to the page. */
export class Ready {
  readonly encoded: Encoded
  constructor(encoded: Encoded) {
    this.encoded = encoded
  }
}
