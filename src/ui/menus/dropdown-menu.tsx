/*
 * Builds a dropdown menu from parts that share one context. Its `opened` is null while the menu is
 * closed; otherwise it holds the control's rectangle and whether a key opened it. A press on the
 * trigger sets it, and the content mounts its modal only while it is set, so each opening starts
 * with fresh panel state. The panel then measures itself, takes its position from `placeMenu` and
 * moves the focus. The parts that open or close the menu must be inside a root, since the context
 * defaults to null.
 */
import {
  Children,
  createContext,
  isValidElement,
  use,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
  type ReactNode,
} from 'react'
import { Modal, Pressable, ScrollView, View } from 'react-native'
import { useHapticsSetting } from '#app/ui/controls/haptics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { MATERIAL_SYMBOL_MAP } from '#app/ui/icons/symbols.ts'
import { useIsFocused } from '#app/ui/layout/focus-hooks.ts'
import { Backdrop } from '#app/ui/sheets/backdrop.tsx'
import { useFocusReturn } from '#app/ui/sheets/focus-return.ts'
import { Text, TextClassContext } from '#app/ui/text/text.tsx'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'
import { GlassCard } from '#app/ui/theme/glass.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import type { IconTint } from './menu-config.ts'
import { useMenuControl, type MenuControlProps } from './menu-control.ts'
import { moveInMenu } from './menu-keys.ts'
import { placeMenu } from './menu-placement.ts'

/** The position of the menu's control in the window. */
export type Opened = { control: DOMRect; byKey: boolean }
/**
 * `ContextMenuRoot` leaves `controlProps` out, so `useMenuControl` would fall back to its empty
 * default there.
 */
type Menu = {
  opened: Opened | null
  open: (opened: Opened) => void
  close: () => void
  controlProps?: MenuControlProps
}
const MenuContext = createContext<Menu | null>(null)
const useMenu = () => use(MenuContext)!

function Root({ children, __unsafeIosProps }: { children: ReactNode; __unsafeIosProps?: MenuControlProps }) {
  const [opened, setOpened] = useState<Opened | null>(null)
  // `close` keeps its identity until `opened` or the control properties change. `Panel` has it as
  // an effect dependency, so a new function on each render would replace the resize listener each
  // time.
  const menu = useMemo(
    () => ({ opened, open: setOpened, close: () => setOpened(null), controlProps: __unsafeIosProps }),
    [opened, __unsafeIosProps],
  )
  return <MenuContext value={menu}>{children}</MenuContext>
}

/** The root of a context menu. Its owner sets its position, because there is no button that opens it. */
export function ContextMenuRoot({
  opened,
  onChange,
  children,
}: {
  opened: Opened | null
  onChange: (opened: Opened | null) => void
  children: ReactNode
}) {
  // `onChange` should be the same function between renders, or this value and the listener in
  // `Panel` are rebuilt each time.
  const menu = useMemo(() => ({ opened, open: onChange, close: () => onChange(null) }), [opened, onChange])
  return <MenuContext value={menu}>{children}</MenuContext>
}

function Trigger({ children, disabled = false }: { children: ReactNode; disabled?: boolean }) {
  const { opened, open, controlProps } = useMenu()
  const { selectionAsync } = useHapticsSetting()
  // The rectangle is measured once, at the press, and stored. The menu doesn't follow its control
  // afterwards.
  const ref = useMenuControl(
    opened !== null,
    (control, byKey) => {
      void selectionAsync()
      open({ control, byKey })
    },
    disabled,
    controlProps,
  )
  return (
    <View ref={ref} className={disabled ? undefined : 'cursor-pointer'}>
      {children}
    </View>
  )
}

function Content({ children }: { children: ReactNode }) {
  const { opened, close } = useMenu()
  // Returning null unmounts `Panel` and any open `Sub`, so the next opening measures again and
  // starts with its submenus closed.
  if (!opened) return null
  return (
    <Modal visible transparent animationType="none" onRequestClose={close}>
      <TextClassContext value="">
        <Backdrop onPress={close} />
        <Panel {...opened}>{children}</Panel>
      </TextClassContext>
    </Modal>
  )
}

function Panel({ control, byKey, children }: Opened & { children: ReactNode }) {
  const { close } = useMenu()
  useFocusReturn()
  const panel = useRef<HTMLElement>(null)
  // Has the label of the control that opened it
  const [label] = useState(() => document.activeElement?.getAttribute('aria-label') ?? 'Menu')
  // Null during the first render, when the panel is in the page but transparent, so that it has a
  // size to measure.
  const [place, setPlace] = useState<ReturnType<typeof placeMenu> | null>(null)
  // Runs before the browser paints. The label above is read during render because this effect
  // takes the focus away from the control.
  useLayoutEffect(() => {
    // Offset sizes ignore CSS transforms, so the initial `scale-95` doesn't make the menu measure
    // too small.
    const { offsetWidth: width, offsetHeight: height } = panel.current!
    const rightToLeft = getComputedStyle(panel.current!).direction === 'rtl'
    // In a window 800 high, a control from 660 to 700 leaves 800 - 700 - 14 = 86 below and 660 -
    // 14 = 646 above. A menu 300 high therefore opens upwards, with `bottom` at 800 - 660 + 6 =
    // 146.
    setPlace(placeMenu(control, { width, height }, { width: innerWidth, height: innerHeight }, rightToLeft))
    // A checked row is preferred to the first one. Rows of closed submenus aren't rendered, so
    // they can't be found here. If no row gets the focus, the panel itself does, which keeps the
    // arrow keys working.
    const chosen = panel.current!.querySelector<HTMLElement>('[aria-checked=true]')
    const first = chosen ?? panel.current!.querySelector<HTMLElement>('[role^=menuitem]')
    chosen?.scrollIntoView({ block: 'nearest' })
    // With touch, no item is highlighted as focused
    ;((byKey && first) || panel.current!).focus({ preventScroll: true })
  }, [control, byKey])
  const covered = !useIsFocused()
  // The stored rectangle is out of date after a resize, so the menu closes instead of moving. It
  // also closes once `useIsFocused` returns false.
  useEffect(() => {
    if (covered) close()
    window.addEventListener('resize', close)
    return () => window.removeEventListener('resize', close)
  }, [close, covered])
  // Key events bubble up from the focused row, so this one handler serves them all and finds the
  // panel in `currentTarget`. The casts are for properties that React Native's own types don't
  // have.
  return (
    <View
      ref={panel as never}
      role="menu"
      aria-label={label}
      tabIndex={-1}
      {...({ onKeyDown: moveInMenu } as object)}
      className={cn(
        'absolute max-w-80 min-w-60 outline-none transition-[opacity,scale] duration-150 ease-out',
        !place && 'scale-95 opacity-0',
      )}
      style={place ?? undefined}
    >
      <GlassCard tone="floating" className="shrink">
        <ScrollView contentContainerClassName="py-1.5">{children}</ScrollView>
      </GlassCard>
    </View>
  )
}

/**
 * Compares the component itself, so an `ItemIcon` wrapped in another component counts as text and
 * lands in the text column.
 */
const isOf = (type: unknown) => (child: ReactNode) => isValidElement(child) && child.type === type

type RowProps = {
  children: ReactNode
  onPress: () => void
  disabled?: boolean
  /**
   * Undefined means that the row has no check mark column. False keeps the column but leaves it
   * empty.
   */
  checked?: boolean
  end?: ReactNode
}

/** Arranges the parts of a row: the check mark, the texts below each other, then the icon. */
function Row({ children, onPress, disabled, checked, end, ...rest }: RowProps & { role: string }) {
  // `toArray` flattens nested arrays, drops null and false, and gives each part a key. It doesn't
  // look inside fragments, so an icon within one isn't found.
  const parts = Children.toArray(children)
  // The `ps-11.5` of a row without a check mark adds up the start padding, the check mark column
  // and the gap: 4 + 4.5 + 3 = 11.5. Change these together.
  return (
    <Pressable
      {...(rest as object)}
      aria-checked={checked}
      disabled={disabled}
      onPress={onPress}
      className={cn(
        'hover:bg-foreground/5 focus-visible:bg-foreground/10 active:bg-foreground/10 min-h-11 flex-row items-center gap-3 px-4 py-2 outline-none',
        '[[role=group]+&]:border-border [[role=group]+&]:border-t',
        // Aligns the text with that of rows with a check mark. The check marks of a submenu don't affect the rows
        // around it.
        checked === undefined &&
          '[[role=menu]:has([aria-checked]:not([data-submenu]_*))_&]:ps-11.5 [[data-submenu]:has([aria-checked])_&]:ps-11.5',
        disabled && 'opacity-50',
      )}
    >
      {checked !== undefined && (
        <View className="w-4.5">
          {checked && <Icon name="checkmark" size={18} className="text-primary" />}
        </View>
      )}
      <View className="min-w-0 flex-1">{parts.filter((part) => !isOf(ItemIcon)(part))}</View>
      {parts.filter(isOf(ItemIcon))}
      {end}
    </Pressable>
  )
}

/**
 * Carries the destructive colour from `Item` to its title and icon. The subtitle doesn't read it
 * and stays muted.
 */
const RowTextClass = createContext('')

function Item({
  children,
  onSelect,
  destructive = false,
  disabled,
}: {
  children: ReactNode
  onSelect?: () => void
  destructive?: boolean
  disabled?: boolean
}) {
  const { close } = useMenu()
  // Closes first, so that if `onSelect` opens a menu of the same root again, its later state
  // update wins.
  const choose = () => {
    close()
    onSelect?.()
  }
  return (
    <RowTextClass value={destructive ? 'text-destructive' : ''}>
      <Row role="menuitem" disabled={disabled} onPress={choose}>
        {children}
      </Row>
    </RowTextClass>
  )
}

function CheckboxItem({
  children,
  value,
  onValueChange,
  shouldDismissMenuOnSelect = true,
  disabled,
}: {
  children: ReactNode
  value: 'on' | 'off'
  onValueChange?: (next: 'on' | 'off') => void
  /**
   * With false, the menu stays open after a choice, for setting several boxes in a row.
   */
  shouldDismissMenuOnSelect?: boolean
  disabled?: boolean
}) {
  const { close } = useMenu()
  // The row stores nothing: it reports the opposite of `value`, and the check mark changes only
  // when the owner passes the new one.
  const choose = () => {
    if (shouldDismissMenuOnSelect) close()
    onValueChange?.(value === 'on' ? 'off' : 'on')
  }
  return (
    <Row role="menuitemcheckbox" disabled={disabled} checked={value === 'on'} onPress={choose}>
      {children}
    </Row>
  )
}

const ItemTitle = ({ children }: { children: ReactNode }) => (
  <Text className={use(RowTextClass)}>{children}</Text>
)
const ItemSubtitle = ({ children }: { children: ReactNode }) => (
  <Text variant="muted" className="text-xs">
    {children}
  </Text>
)
/** Leaves the space empty for a symbol that is in no font. */
const ItemIcon = ({ ios }: { ios?: { name: string; hierarchicalColor?: IconTint } }) => {
  const tint = use(RowTextClass)
  const { dark } = useColorTheme()
  return ios && MATERIAL_SYMBOL_MAP[ios.name] ? (
    <Icon
      name={ios.name}
      size={20}
      className={tint}
      color={ios.hierarchicalColor?.[dark ? 'dark' : 'light']}
    />
  ) : null
}
/** Needed by the menus of other platforms. Here each checked row renders its own check mark. */
const ItemIndicator = () => null

/**
 * The group draws the line above itself unless it comes first. The line below it is drawn by a
 * `Row` that follows it.
 */
const Group = ({ children }: { children: ReactNode }) => (
  <View role="group" className="border-border not-first:border-t">
    {children}
  </View>
)
const Label = ({ children }: { children: ReactNode }) => (
  <Text numberOfLines={4} className="text-muted-foreground mt-2.5 mb-1 px-4 text-xs font-medium">
    {children}
  </Text>
)

/** A submenu opens within the menu, because there is no room beside it on a phone. */
const SubContext = createContext({ open: false, toggle: () => {} })
/**
 * Each submenu has its own state and provider, so nested ones open independently and a trigger
 * reaches the nearest.
 */
function Sub({ children }: { children: ReactNode }) {
  const [open, setOpen] = useState(false)
  return <SubContext value={{ open, toggle: () => setOpen(!open) }}>{children}</SubContext>
}
/**
 * Toggles without closing the menu. `moveInMenu` reads `aria-expanded` to let the right arrow open
 * the submenu and the left arrow close it.
 */
function SubTrigger({ children }: { children: ReactNode }) {
  const { open, toggle } = use(SubContext)
  return (
    <Row
      role="menuitem"
      {...{ 'aria-expanded': open, 'aria-haspopup': 'menu' }}
      onPress={toggle}
      end={<Icon name={open ? 'chevron.up' : 'chevron.down'} size={18} className="text-muted-foreground" />}
    >
      {children}
    </Row>
  )
}
/**
 * Closed content isn't rendered, which also keeps its rows out of the keyboard order. The
 * `data-submenu` attribute is what the selectors in `Row` look for when they align texts.
 */
const SubContent = ({ children }: { children: ReactNode }) =>
  use(SubContext).open && (
    <View role="group" {...{ dataSet: { submenu: true } }} className="bg-foreground/5 ps-3">
      {children}
    </View>
  )

export const DropdownMenu = {
  Root,
  Trigger,
  Content,
  Item,
  CheckboxItem,
  ItemTitle,
  ItemSubtitle,
  ItemIcon,
  ItemIndicator,
  Group,
  Label,
  Sub,
  SubTrigger,
  SubContent,
}
