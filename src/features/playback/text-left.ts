import type { ListenerEffectAPI } from '@reduxjs/toolkit'
import { entryMemberUuidsOf } from '#app/database/links/entry-members.ts'
import type { AppDispatch, RootState } from '#app/store/types.ts'
import { getOpenText } from './selectors.ts'

type Listener = Pick<ListenerEffectAPI<RootState, AppDispatch>, 'condition' | 'getState'>

/**
 * Resolves once no copy of the book is in the reader, or after an action that `isEnd` recognises. Await this before
 * anything that can't be undone is done to a completed book: whoever only looks something up on the last pages goes back,
 * and hasn't finished it.
 */
export async function textLeft(
  bookUuid: string,
  { condition, getState }: Listener,
  isEnd: (action: unknown) => boolean = () => false,
): Promise<void> {
  const copies = await entryMemberUuidsOf(bookUuid)
  const isLeft = (state: RootState) => !copies.includes(getOpenText(state) ?? '')
  if (!isLeft(getState())) await condition((action, state) => isEnd(action) || isLeft(state))
}
