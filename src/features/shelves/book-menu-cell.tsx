import { memo, type ReactNode, useState } from 'react'
import { type GestureResponderEvent, Pressable, type StyleProp, type ViewStyle } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { bookMenuTitle, renderBookMenu } from '#app/features/book-menu/render-menu.tsx'
import { useBookTapAction } from '#app/features/book-menu/tap-action.ts'
import { useBookMenu } from '#app/features/book-menu/use-book-menu.ts'
import { homeOpenTargets } from '#app/features/library/open-targets.ts'
import { openListenSession, openReadSession } from '#app/features/navigation/open-media.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { ignoreRelease, onRightClickOrMenuKey } from '#app/ui/controls/long-press.ts'
import { ContextMenuRoot, type Opened } from '#app/ui/menus/dropdown-menu.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { homeBookLabel } from './book-progress.ts'

const COVER_MENU_HOLD_MS = 500
const LOG_PREFIX = '[B74][BookThumbnail]'

function CoverMenu({ book }: { book: EntryBook }) {
  const { tabPush } = useTabRouter()
  const bookUuid = book.uuid
  // The timers let the menu close before the navigation starts
  const { model, runAction } = useBookMenu(book, {
    surface: 'cover',
    lookupTracker: true,
    handlers: {
      'book-details'() {
        logger.info(`${LOG_PREFIX} context menu book-details`, { bookUuid })
        setTimeout(() => tabPush(`book/${bookUuid}`))
      },
      'read-book'() {
        const target = homeOpenTargets(book, { streams: false }).read
        logger.info(`${LOG_PREFIX} context menu read-book`, target)
        if (target) setTimeout(() => openReadSession(target))
      },
      'listen-book'() {
        const target = homeOpenTargets(book, { streams: false }).listen
        logger.info(`${LOG_PREFIX} context menu listen-book`, target)
        if (target) setTimeout(() => openListenSession(target))
      },
    },
  })
  return renderBookMenu(model, runAction, bookMenuTitle(book))
}

type Props = {
  book: EntryBook
  children: ReactNode
  className?: string
  style?: StyleProp<ViewStyle>
}

/** A tap runs the book's tap action. A hold, a right click or the menu key opens its menu. */
export const BookMenuCell = memo(function BookMenuCell({ book, children, className, style }: Props) {
  const tap = useBookTapAction(book)
  // Undefined until the menu is first opened: shelves have many cells, and none should read the menu's data before that
  const [menu, setMenu] = useState<Opened | null>()
  const openMenuAt = (x: number, y: number, byKey = false) => setMenu({ control: new DOMRect(x, y), byKey })
  function openMenuByHold({ nativeEvent }: GestureResponderEvent) {
    ignoreRelease()
    openMenuAt(nativeEvent.pageX, nativeEvent.pageY)
  }
  const runTapAction = () => {
    logger.info(`${LOG_PREFIX} thumbnail pressed`, { bookUuid: book.uuid, tap: tap.action.kind })
    tap.onPress()
  }
  return (
    <>
      <Pressable
        role="button"
        accessibilityLabel={homeBookLabel(book)}
        accessibilityHint={tap.action.kind === 'open' ? 'Open book' : 'Open book details'}
        className={cn('transition-opacity select-none hover:opacity-90 active:opacity-70', className)}
        style={style}
        delayLongPress={COVER_MENU_HOLD_MS}
        onPress={runTapAction}
        onLongPress={openMenuByHold}
        {...onRightClickOrMenuKey((event) => openMenuAt(event.clientX, event.clientY, event.button !== 2))}
      >
        {children}
      </Pressable>
      {menu !== undefined && (
        <ContextMenuRoot opened={menu} onChange={setMenu}>
          <CoverMenu book={book} />
        </ContextMenuRoot>
      )}
    </>
  )
})
