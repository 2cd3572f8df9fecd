import { clamp } from 'es-toolkit/math'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { scrollAtEdge, scrollerOf } from './scroller.ts'

type Props<Item> = {
  items: readonly Item[]
  keyOf: (item: Item) => string
  /** Labels the handles for screen readers. */
  labelOf?: (item: Item) => string
  /** Renders the row without its drag handle, which the list adds at the end. */
  renderItem: (item: Item) => ReactNode
  onReorder: (items: Item[]) => void
}
type Drag = { from: number; offset: number }
/** The pointer that drags a row: its height in the window, and in the list when the drag began. */
type Pointer = { list: Element; y: number; startInList: number }
const topOf = (element: Element) => element.getBoundingClientRect().top
/** Returns how far the pointer is from where it took the row, also after the page has scrolled. */
const offsetOf = ({ list, y, startInList }: Pointer) => y - topOf(list) - startInList

const arrowSteps: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1 }

/**
 * Rows that the user can move by dragging their handle, or with the arrow keys while it has the focus. They should be
 * about equally high.
 */
export function ReorderableList<Item>({ items, keyOf, labelOf, renderItem, onReorder }: Props<Item>) {
  const [drag, setDrag] = useState<Drag | null>(null)
  const [height, setHeight] = useState(0)
  const focusAfterMove = useRef<string | null>(null)
  const pointer = useRef<Pointer | null>(null)
  const rowHeight = height / items.length || 1
  const within = (index: number) => clamp(index, 0, items.length - 1)
  const targetOf = ({ from, offset }: Drag) => within(from + Math.round(offset / rowHeight))
  const target = drag ? targetOf(drag) : 0

  const isDragging = drag !== null
  useEffect(() => {
    if (!isDragging) return
    const scroller = scrollerOf(pointer.current!.list)
    let last = performance.now()
    let frame = requestAnimationFrame(function follow(now) {
      if (scroller) scrollAtEdge(scroller, pointer.current!.y, Math.max(0, now - last) / 1000)
      last = now
      const offset = offsetOf(pointer.current!)
      setDrag((before) => (before && before.offset !== offset ? { ...before, offset } : before))
      frame = requestAnimationFrame(follow)
    })
    return () => cancelAnimationFrame(frame)
  }, [isDragging])

  const [moved, setMoved] = useState('')
  function move(from: number, to: number) {
    if (from === to) return
    const item = items[from]!
    if (labelOf) setMoved(`${labelOf(item)}, ${to + 1} of ${items.length}`)
    onReorder(items.toSpliced(from, 1).toSpliced(to, 0, item))
  }
  function shiftOf(index: number) {
    if (!drag) return 0
    // A row that left the list would make the page longer, and so scroll on without end
    if (index === drag.from)
      return clamp(drag.offset, -index * rowHeight, (items.length - 1 - index) * rowHeight)
    if (index > drag.from && index <= target) return -rowHeight
    return index < drag.from && index >= target ? rowHeight : 0
  }

  return (
    <>
      <View role="list" onLayout={({ nativeEvent }) => setHeight(nativeEvent.layout.height)}>
        {items.map((item, index) => (
          <View
            key={keyOf(item)}
            role="listitem"
            className={cn(
              'min-h-15 flex-row items-center ps-4',
              index > 0 && 'border-border border-t',
              index === drag?.from ? 'bg-secondary/80 z-10' : drag && 'transition-transform',
            )}
            style={{
              transform: [{ translateY: shiftOf(index) }, { scale: index === drag?.from ? 1.02 : 1 }],
            }}
          >
            {renderItem(item)}
            <button
              type="button"
              aria-label={labelOf ? `Drag to reorder ${labelOf(item)}` : 'Drag to reorder'}
              aria-description="The up and down arrow keys move it"
              className="flex cursor-grab touch-none items-center self-stretch px-4 -outline-offset-2"
              ref={(handle) => {
                // An element loses the focus when it is moved
                if (focusAfterMove.current !== keyOf(item)) return
                handle?.focus()
                handle?.scrollIntoView({ block: 'nearest' })
              }}
              onPointerDown={({ currentTarget, pointerId, clientY }) => {
                currentTarget.setPointerCapture(pointerId)
                const list = currentTarget.closest('[role=list]')!
                pointer.current = { list, y: clientY, startInList: clientY - topOf(list) }
                setDrag({ from: index, offset: 0 })
              }}
              onPointerMove={({ clientY }) => {
                if (pointer.current) pointer.current.y = clientY
              }}
              onPointerUp={() =>
                drag && move(index, targetOf({ from: index, offset: offsetOf(pointer.current!) }))
              }
              onLostPointerCapture={() => setDrag(null)}
              onKeyDown={(event) => {
                const step = arrowSteps[event.key]
                if (!step) return
                event.preventDefault()
                focusAfterMove.current = keyOf(item)
                move(index, within(index + step))
              }}
              onKeyUp={() => {
                focusAfterMove.current = null
              }}
            >
              <Icon name="line.3.horizontal" size={16} className="text-muted-foreground" />
            </button>
          </View>
        ))}
      </View>
      <View role="status" className="sr-only">
        <Text>{moved}</Text>
      </View>
    </>
  )
}
