/** JSON would first turn a buffer into a list of numbers, a hundred times slower than its bytes need. */
export const plainBytes = ({ buffer, byteOffset, byteLength }: Uint8Array<ArrayBuffer>): Uint8Array =>
  new Uint8Array(buffer, byteOffset, byteLength)
