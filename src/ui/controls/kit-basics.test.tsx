import { fireEvent, render, screen, waitFor } from '@testing-library/react'
import { createRef } from 'react'
import { Pressable, View } from 'react-native'
import { SafeAreaProvider } from 'react-native-safe-area-context'
import { beforeEach, expect, test, vi } from 'vitest'
import { ListRow, listRowShowsChevron } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Text, TextClassContext } from '#app/ui/text/text.tsx'
import { toRgba } from '#app/ui/theme/glass.tsx'
import { hapticsReduced, resolveImpactHaptic, resolveSelectionHaptic } from './haptics.ts'
import { pressControlsByKey } from './key-presses.ts'
import { Switch } from './switch.tsx'

const vibrate = vi.fn()
beforeEach(() => {
  vibrate.mockClear()
  Object.assign(navigator, { vibrate })
  hapticsReduced.set(false)
})

test('a text takes the look of what it stands in, and its own over it', () => {
  render(
    <TextClassContext value="text-sm text-primary-foreground">
      <Text>plain</Text>
      <Text className="text-lg">
        own <Text className="font-semibold">inner</Text>
      </Text>
    </TextClassContext>,
  )
  const classes = (text: string) => screen.getByText(text).className
  expect(classes('plain')).toMatch(/text-primary-foreground/)
  expect(classes('plain')).toMatch(/text-sm/)
  expect(classes('plain')).not.toMatch(/text-foreground|text-base/)
  expect(classes('own')).toMatch(/text-lg/)
  expect(classes('own')).not.toMatch(/text-sm/)
  expect(classes('inner')).not.toMatch(/text-(sm|lg|base|foreground)/)
})

test('a title with letters that the font of titles lacks is in another font as a whole', () => {
  const titles = ['Łódź', 'Đất rừng phương Nam', 'Ёжик']
  render(
    titles.map((title) => (
      <Text key={title} variant="h2">
        {title}
      </Text>
    )),
  )
  const isPlain = (title: string) => screen.getByText(title).className.includes('font-serif')
  expect(titles.map(isPlain)).toEqual([false, true, true])
})

test('links, switches and tabs answer to the keys of a browser’s own controls', () => {
  const stop = pressControlsByKey()
  const press = vi.fn()
  const typed = (element: HTMLElement, key: string) => {
    press.mockClear()
    fireEvent.keyDown(element, { key })
    fireEvent.keyUp(element, { key })
    return press.mock.calls.length
  }
  render(
    <>
      <Text onPress={press}>Virginia Woolf</Text>
      <Pressable role="link" onPress={press}>
        <Text>Restore</Text>
      </Pressable>
      <Switch checked={false} onCheckedChange={press} />
      <Pressable role="tab" onPress={press} />
      <Pressable role="button" onPress={press} />
    </>,
  )
  for (const link of screen.getAllByRole('link')) {
    expect(typed(link, 'Enter')).toBe(1)
    expect(typed(link, ' ')).toBe(0)
  }
  for (const role of ['switch', 'tab'])
    for (const key of ['Enter', ' ']) expect(typed(screen.getByRole(role), key)).toBe(1)
  // The browser itself presses a button
  expect(typed(screen.getByRole('button'), 'Enter')).toBe(0)
  stop()
})

test.each([
  ['#fff', 0.5, 'rgba(255, 255, 255, 0.5)'],
  ['1e1e1e', 0.78, 'rgba(30, 30, 30, 0.78)'],
  ['#ffffff80', 1, 'as given'],
  ['rgb(1, 2, 3)', 1, 'as given'],
])('%s at %d is %s', (color, alpha, expected) => expect(toRgba(color, alpha, 'as given')).toBe(expected))

test('reduced haptics', () => {
  expect(resolveSelectionHaptic(true)).toEqual({ kind: 'none' })
  expect(resolveImpactHaptic('light', true)).toEqual({ kind: 'none' })
  expect(resolveImpactHaptic('heavy', true)).toEqual({ kind: 'selection' })
  expect(resolveImpactHaptic('heavy', false)).toEqual({ kind: 'impact', style: 'heavy' })
})

test('the chevron', () => {
  const row = { pressable: true, disabled: false, hasTrailing: false, isAndroid: false }
  expect(listRowShowsChevron(row)).toBe(true)
  expect(listRowShowsChevron({ ...row, hasTrailing: true })).toBe(false)
  expect(listRowShowsChevron({ ...row, hasTrailing: true, chevron: true })).toBe(true)
  expect(listRowShowsChevron({ ...row, disabled: true })).toBe(false)
  expect(listRowShowsChevron({ ...row, chevron: true, isAndroid: true })).toBe(false)
})

test('a row is one button; a control at its end is another', () => {
  const open = vi.fn()
  const change = vi.fn()
  render(
    <>
      <ListRow
        title="Downloads"
        subtitle="On this device"
        accessibilityValueText="3 books"
        onPress={open}
        trailing={<ListRow title="inner" onPress={change} />}
      />
      <ListRow title="Locked" onPress={open} disabled />
    </>,
  )
  const row = screen.getByRole('button', { name: 'Downloads, 3 books' })
  expect(document.getElementById(row.getAttribute('aria-describedby')!)?.textContent).toBe('On this device')
  fireEvent.click(screen.getByRole('button', { name: 'inner' }))
  expect(open).not.toHaveBeenCalled()
  expect(change).toHaveBeenCalledOnce()
  fireEvent.click(row)
  expect(open).toHaveBeenCalledOnce()
  expect(vibrate).toHaveBeenCalledTimes(2)

  const locked = screen.getByRole('button', { name: 'Locked' })
  expect(locked.getAttribute('aria-disabled')).toBe('true')
  fireEvent.click(locked)
  expect(open).toHaveBeenCalledOnce()
  expect(vibrate).toHaveBeenCalledTimes(2)
})

test('a section separates its rows, and shows an accessory only beside a header', () => {
  const { container } = render(
    <ListSection headerAccessory={<Text>Edit</Text>} footer="Below">
      <ListRow title="1" />
      {false}
      <ListRow title="2" />
      {[<ListRow key="3" title="3" />]}
    </ListSection>,
  )
  expect(container.querySelectorAll('.h-px')).toHaveLength(2)
  expect(screen.queryByText('Edit')).toBeNull()
  expect(screen.getByText('Below')).toBeTruthy()
})

test('a menu opens from any control in place of its own press, and gives the focus back', async () => {
  const own = vi.fn()
  const choose = vi.fn()
  const toggle = vi.fn()
  const { Root, Trigger, Content, Item, CheckboxItem, ItemTitle } = DropdownMenu
  render(
    <View>
      <Root>
        <Trigger>
          <ListRow title="Theme" onPress={own} />
        </Trigger>
        <Content>
          <Item key="delete" onSelect={choose}>
            <ItemTitle>Delete</ItemTitle>
          </Item>
          <CheckboxItem key="all" value="on" onValueChange={toggle} shouldDismissMenuOnSelect={false}>
            <ItemTitle>All</ItemTitle>
          </CheckboxItem>
        </Content>
      </Root>
    </View>,
  )
  const control = screen.getByRole('button', { name: 'Theme' })
  fireEvent.click(control)
  expect(control.getAttribute('aria-expanded')).toBe('true')
  expect(document.activeElement).toBe(screen.getByRole('menuitemcheckbox', { checked: true }))
  fireEvent.click(screen.getByText('All'))
  expect(toggle).toHaveBeenCalledWith('off')
  fireEvent.keyDown(document.activeElement!, { key: 'ArrowDown' })
  expect(document.activeElement?.textContent).toBe('Delete')
  fireEvent.click(screen.getByText('Delete'))
  expect(choose).toHaveBeenCalledOnce()
  await waitFor(() => expect(screen.queryByRole('menu')).toBeNull())
  expect(document.activeElement).toBe(control)
  expect(own).not.toHaveBeenCalled()
})

test('a sheet says when it has closed, also to those who wait for it', async () => {
  const sheet = createRef<SheetHandle>()
  const closed = vi.fn()
  const none = { x: 0, y: 0, width: 0, height: 0, top: 0, left: 0, right: 0, bottom: 0 }
  render(
    <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
      <BottomSheet ref={sheet} detents={['auto']} onDidDismiss={closed}>
        <Text>New list</Text>
      </BottomSheet>
    </SafeAreaProvider>,
  )
  await sheet.current!.dismiss()
  expect(closed).not.toHaveBeenCalled()
  sheet.current!.present()
  expect(await screen.findByText('New list')).toBeTruthy()
  await sheet.current!.dismiss()
  expect(closed).toHaveBeenCalledOnce()
  expect(screen.queryByText('New list')).toBeNull()
})
