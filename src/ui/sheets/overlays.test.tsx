import { Portal } from '@gorhom/portal'
import { act, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { createRef, use, useRef, type ReactNode } from 'react'
import { SafeAreaProvider } from 'react-native-safe-area-context'
import { beforeEach, expect, test, vi } from 'vitest'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { keepFocus } from '#app/ui/accessibility/focus.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { EllipsisMenu } from '#app/ui/menus/ellipsis-menu.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { BottomSheet } from './bottom-sheet.tsx'
import { DialogHost } from './dialog-host.tsx'
import { PortalContext, PortalHost } from './portal-host.tsx'
import type { SheetHandle } from './true-sheet.tsx'

const Opener = ({ onPress }: { onPress: () => void }) => (
  <Button accessibilityLabel="Open" onPress={onPress}>
    <Text>Open</Text>
  </Button>
)
function Sheet() {
  const sheet = useRef<SheetHandle>(null)
  return (
    <>
      <Opener onPress={() => sheet.current?.present()} />
      <BottomSheet ref={sheet} detents={['auto']}>
        <Opener onPress={() => {}} />
      </BottomSheet>
    </>
  )
}
const ask = () => void showAlert('Delete?', '', [{ text: 'No', style: 'cancel' }, { text: 'Yes' }])
const item = { actionKey: 'share', actionTitle: 'Share' }
const kinds: Record<string, ReactNode> = {
  menu: (
    <EllipsisMenu
      accessibilityLabel="Open"
      menuConfig={{ menuTitle: '', menuItems: [item] }}
      onPress={() => {}}
    />
  ),
  sheet: <Sheet />,
  question: (
    <>
      <Opener onPress={ask} />
      <DialogHost />
    </>
  ),
}
beforeEach(() => keepFocus())

const none = { x: 0, y: 0, width: 0, height: 0, top: 0, left: 0, right: 0, bottom: 0 }

test.each(Object.entries(kinds))(
  'a %s keeps the focus, closes by Escape or a tap beside it, and leaves the page as it was',
  async (_, kind) => {
    render(
      <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
        <button type="button">Elsewhere</button>
        {kind}
      </SafeAreaProvider>,
    )
    const opener = screen.getByRole('button', { name: 'Open' })
    const leave = {
      escape: () => fireEvent.keyUp(document, { key: 'Escape' }),
      tap: (dialog: HTMLElement) => fireEvent.click(dialog.querySelector('.cursor-default')!),
    }
    for (const close of Object.values(leave)) {
      act(() => opener.focus())
      fireEvent.click(opener)
      const dialog = await screen.findByRole('dialog')
      await waitFor(() => expect(dialog.contains(document.activeElement)).toBe(true))
      act(() => screen.getByText('Elsewhere').focus())
      expect(dialog.contains(document.activeElement)).toBe(true)
      // The area around it shows no focus, so it must not have it
      expect(document.activeElement!.matches('.cursor-default')).toBe(false)
      close(dialog)
      await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
      await waitFor(() => expect(document.activeElement).toBe(opener))
    }
  },
)

test('a menu in a sheet closes alone, and the focus stays in the sheet', async () => {
  const sheet = createRef<SheetHandle>()
  render(
    <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
      <BottomSheet ref={sheet} detents={['auto']}>
        {kinds.menu}
      </BottomSheet>
    </SafeAreaProvider>,
  )
  act(() => sheet.current!.present())
  const opener = await screen.findByRole('button', { name: 'Open' })
  fireEvent.click(opener)
  await screen.findByRole('menu')
  fireEvent.keyUp(document, { key: 'Escape' })
  await waitFor(() => expect(screen.queryByRole('menu')).toBeNull())
  await waitFor(() => expect(document.activeElement).toBe(opener))
  expect(screen.getByRole('dialog').contains(opener)).toBe(true)
})

test('the focus goes back to the button whose menu has opened a sheet', async () => {
  const sheet = createRef<SheetHandle>()
  render(
    <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
      <h1>Title</h1>
      <EllipsisMenu
        accessibilityLabel="More"
        menuConfig={{ menuTitle: '', menuItems: [item] }}
        onPress={() => sheet.current!.present()}
      />
      <BottomSheet ref={sheet} detents={['auto']}>
        <Opener onPress={() => {}} />
      </BottomSheet>
    </SafeAreaProvider>,
  )
  const more = screen.getByRole('button', { name: 'More' })
  act(() => more.focus())
  fireEvent.click(more)
  fireEvent.click(await screen.findByRole('menuitem'))
  const inSheet = await screen.findByRole('button', { name: 'Open' })
  act(() => inSheet.focus())
  fireEvent.keyUp(document, { key: 'Escape' })
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await waitFor(() => expect(document.activeElement).toBe(more))
})

test('Escape closes no sheet when it takes back a word that is being typed', async () => {
  const sheet = createRef<SheetHandle>()
  render(
    <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
      <BottomSheet ref={sheet} detents={['auto']}>
        <input />
      </BottomSheet>
    </SafeAreaProvider>,
  )
  act(() => sheet.current!.present())
  const input = await screen.findByRole('textbox')
  // What gets there closes the sheet
  const heard = vi.fn<() => void>()
  document.addEventListener('keyup', heard, { once: true })
  for (const isComposing of [true, false]) {
    expect(heard).not.toHaveBeenCalled()
    fireEvent.keyDown(input, { key: 'Escape', isComposing })
    fireEvent.keyUp(input, { key: 'Escape' })
  }
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
})

test('the Tab key goes on into what scrolls in a sheet, also where browsers let it stop there', async () => {
  const sheet = createRef<SheetHandle>()
  render(
    <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
      <BottomSheet ref={sheet} detents={['auto']}>
        <div data-testid="scroller">
          <Opener onPress={() => {}} />
        </div>
      </BottomSheet>
    </SafeAreaProvider>,
  )
  act(() => sheet.current!.present())
  const scroller = await screen.findByTestId('scroller')
  act(() => (document.activeElement as HTMLElement).blur())
  fireEvent.focus(scroller)
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Open' }))
  expect(scroller.tabIndex).toBe(-1)
})

test('what a page sends to its portal host stands above all of the page, and goes with it', () => {
  const Note = () => (
    <Portal hostName={use(PortalContext)!}>
      <Text>note</Text>
    </Portal>
  )
  const page = (withNote: boolean) => (
    <PortalHost>
      {withNote && <Note />}
      <Text>page</Text>
    </PortalHost>
  )
  const { container, rerender } = render(page(true))
  expect(container.textContent).toBe('pagenote')
  rerender(page(false))
  expect(container.textContent).toBe('page')
})

test('a question that comes while a sheet closes keeps the harmless answer in focus', async () => {
  const sheet = createRef<SheetHandle>()
  const leave = () => {
    void showAlert('Delete?', '', [
      { text: 'No', style: 'cancel' },
      { text: 'Yes', style: 'destructive' },
    ])
    void sheet.current!.dismiss()
  }
  render(
    <SafeAreaProvider initialMetrics={{ frame: none, insets: none }}>
      <button type="button">Below</button>
      <BottomSheet ref={sheet} detents={['auto']}>
        <EllipsisMenu
          accessibilityLabel="More"
          menuConfig={{ menuTitle: '', menuItems: [item] }}
          onPress={leave}
        />
      </BottomSheet>
      <DialogHost />
    </SafeAreaProvider>,
  )
  const focused: unknown[] = []
  const note = ({ target }: FocusEvent) => void focused.push((target as HTMLElement).textContent)
  document.addEventListener('focusin', note)
  act(() => screen.getByText('Below').focus())
  act(() => sheet.current!.present())
  fireEvent.click(await screen.findByRole('button', { name: 'More' }))
  fireEvent.click(await screen.findByRole('menuitem'))
  await waitFor(() => expect(screen.queryByRole('button', { name: 'More' })).toBeNull())
  expect(document.activeElement?.textContent).toBe('No')
  fireEvent.click(screen.getByText('No'))
  expect(focused).not.toContain('Yes')
  document.removeEventListener('focusin', note)
  // All previously focused elements are gone, except the one on the page
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText('Below')))
})
