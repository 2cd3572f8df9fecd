import type { RootState } from '#app/startup/store.ts'

export const getCurrentlyPlayingBookUuid = ({ bookshelf }: RootState) => bookshelf.currentlyPlayingBookUuid
export const getCurrentlyPlayingFormat = ({ bookshelf }: RootState) => bookshelf.currentlyPlayingFormat
export const getIsPlaying = ({ bookshelf }: RootState) => bookshelf.isPlaying
