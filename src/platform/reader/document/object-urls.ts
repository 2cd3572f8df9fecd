/** The object URLs of one chapter's files, which are released together. */
export class ObjectUrls {
  readonly #urls: string[] = []
  /** By the file's path in the book, because a picture may occur several times. */
  readonly files = new Map<string, Promise<string>>()
  #released = false
  create(content: Blob): string {
    const url = URL.createObjectURL(content)
    this.#urls.push(url)
    if (this.#released) URL.revokeObjectURL(url)
    return url
  }
  release = () => {
    this.#released = true
    for (const url of this.#urls) URL.revokeObjectURL(url)
  }
}
