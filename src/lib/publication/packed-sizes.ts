/**
 * A file in the folder of an unpacked book, with the compressed sizes of its texts. They correspond to the length of
 * the text better than the file sizes, because markup compresses well.
 */
export const packedSizesFile = '.packed-sizes.json'

/** By path, the size of the file and its compressed size. An entry with another file size is ignored. */
export type PackedSizes = Record<string, [size: number, packed: number]>
