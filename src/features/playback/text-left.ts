import type { ListenerEffectAPI } from '@reduxjs/toolkit'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'

type Listener = Pick<ListenerEffectAPI<RootState, AppDispatch>, 'condition' | 'getState'>

/**
 * Resolves once no copy of the book is in the reader, played or read aloud, or after an action that `isEnd` recognises.
 * Await this before anything that can't be undone is done to a completed book: its last pages may still be read, and
 * whoever turns back from them is reading it again.
 */
export async function textLeft(
  bookUuid: string,
  { condition, getState }: Listener,
  isEnd: (action: unknown) => boolean = () => false,
): Promise<void> {
  const copies = await entryMemberUuidsOf(bookUuid)
  const isOfBook = (uuid: string | null) => uuid !== null && copies.includes(uuid)
  const isLeft = ({ playback, speak }: RootState) =>
    !isOfBook(playback.openText) &&
    !(playback.isPlaying && isOfBook(playback.currentTrack?.bookUuid ?? null)) &&
    !(['preparing', 'playing'].includes(speak.status) && isOfBook(speak.bookUuid))
  if (!isLeft(getState())) await condition((action, state) => isEnd(action) || isLeft(state))
}
