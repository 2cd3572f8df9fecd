import { useFocusEffect } from 'expo-router'
import { useCallback, useState } from 'react'
import { Pressable } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { FORMAT_OPTIONS, type NotificationFormat } from '#app/features/notifications/follow-formats.ts'
import {
  getAuthorSubscriptionFormat,
  subscribeToAuthor,
  unsubscribeFromAuthor,
} from '#app/features/notifications/follows.ts'
import { requestNotificationOptIn } from '#app/features/notifications/opt-in.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { MenuOptions } from '#app/ui/menus/choice-menu.tsx'
import { DropdownMenu } from '#app/ui/menus/dropdown-menu.tsx'

const logFailure = (error: unknown) => logger.warn('[notifications] author follow failed', error)

/** The button with which the user follows an author's new books. */
export function AuthorHeaderMenu({ authorName }: { authorName: string }) {
  // Undefined while the author isn't followed; null for any format
  const [followed, setFollowed] = useState<NotificationFormat>()
  useFocusEffect(
    useCallback(() => {
      let current = true
      getAuthorSubscriptionFormat(authorName).then((format) => current && setFollowed(format), logFailure)
      return () => {
        current = false
      }
    }, [authorName]),
  )
  async function follow(format: NotificationFormat) {
    if (!(await requestNotificationOptIn())) return
    await subscribeToAuthor(authorName, format)
    setFollowed(format)
  }
  async function unfollow() {
    await unsubscribeFromAuthor(authorName)
    setFollowed(undefined)
  }
  const isFollowed = followed !== undefined
  return (
    <DropdownMenu.Root>
      <DropdownMenu.Trigger>
        <Pressable
          role="button"
          accessibilityLabel={isFollowed ? 'Following author' : 'Follow author for new books'}
          accessibilityHint="Choose which new books by this author notify you"
          className="size-11 items-center justify-center rounded-full active:opacity-60"
        >
          <Icon name={isFollowed ? 'bell.fill' : 'bell'} size={22} />
        </Pressable>
      </DropdownMenu.Trigger>
      <DropdownMenu.Content>
        <DropdownMenu.Label>New Books by This Author</DropdownMenu.Label>
        <MenuOptions
          options={FORMAT_OPTIONS}
          selected={followed}
          onSelect={(format) => follow(format).catch(logFailure)}
        />
        {isFollowed && (
          <DropdownMenu.Item destructive onSelect={() => void unfollow().catch(logFailure)}>
            <DropdownMenu.ItemTitle>Stop Following</DropdownMenu.ItemTitle>
          </DropdownMenu.Item>
        )}
      </DropdownMenu.Content>
    </DropdownMenu.Root>
  )
}
