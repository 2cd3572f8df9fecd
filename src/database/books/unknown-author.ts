/** The author of an imported audiobook whose files name none. */
export const UNKNOWN_AUTHOR = 'Unknown Author'
