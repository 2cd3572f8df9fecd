/**
 * Frees the memory of a buffer that is no longer needed. The garbage collector would otherwise let many of them pile up,
 * and go through the whole heap after every 40 MB, which can take longer than the work itself.
 */
export function releaseBuffer({ buffer, byteLength }: Buffer<ArrayBuffer>): void {
  // Small buffers share their memory with others
  if (buffer.byteLength === byteLength) buffer.transfer(0)
}
