/** An answer that is encoded already, so that nothing parses and prints it again on its way to the page. */
export class Ready {
  readonly text: string
  constructor(text: string) {
    this.text = text
  }
}
