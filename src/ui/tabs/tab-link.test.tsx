import { act, fireEvent, screen } from '@testing-library/react'
import { router, Stack } from 'expo-router'
import { beforeEach, expect, test, vi } from 'vitest'
import { Button } from '#app/ui/controls/button.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { renderPages } from '../../../test/pages.tsx'
import { hrefInTab, TabLink } from './tab-link.tsx'

test('links stay in their tab, whether written as text or as a record', () => {
  expect(hrefInTab('library', 'settings/linked-books')).toBe('/library/settings/linked-books')
  const params = { uuid: '1', name: 'Eliot' }
  expect(hrefInTab('home', { pathname: 'author/[uuid]', params })).toEqual({
    pathname: '/home/author/[uuid]',
    params,
  })
})

const pressed = vi.fn()
beforeEach(() => pressed.mockClear())
const Page = () => (
  <>
    <TabLink href="servers" asChild onPress={pressed}>
      <ListRow title="Row" />
    </TabLink>
    <TabLink href="servers" asChild onPress={pressed}>
      <Button>
        <Text>Button</Text>
      </Button>
    </TabLink>
    <TabLink href="servers" asChild>
      <ListRow title="Locked" disabled />
    </TabLink>
  </>
)

test('a row or button in a link opens its page and tells of its press once, wherever it is pressed', async () => {
  const routes = {
    './_layout.tsx': { default: Stack },
    './index.tsx': { default: Page },
    './home/servers.tsx': { default: () => <Text>The servers</Text> },
  }
  renderPages(routes)
  const link = (name: string) => screen.getByRole('link', { name })
  await screen.findByRole('link', { name: 'Row' })
  const places = [() => link('Row'), () => link('Row').parentElement!, () => link('Button')]
  for (const [index, place] of places.entries()) {
    fireEvent.click(place())
    await screen.findByText('The servers')
    expect(pressed).toHaveBeenCalledTimes(index + 1)
    act(() => router.back())
  }
  expect(screen.queryByRole('link', { name: 'Locked' })).toBeNull()
})
