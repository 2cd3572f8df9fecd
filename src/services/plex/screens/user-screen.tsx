import { router, Stack, useNavigation } from 'expo-router'
import { useEffect, useEffectEvent, useState } from 'react'
import { Pressable, View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import { BrowsePage } from '#app/features/shelves/grids/browse-stack.tsx'
import { showAlert } from '#app/platform/display/dialogs.ts'
import type { PlexHomeUser } from '#app/services/plex/account/records.ts'
import { fetchHomeUsers, switchPlexUser } from '#app/services/plex/account/slice.ts'
import { useAppDispatch, useAppSelector } from '#app/store/hooks.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { CachedImage } from '#app/ui/covers/cached-image.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { leave, RetryCard, Waiting } from './shared.tsx'

const PIN_LENGTH = 4
const AVATAR_SIZE = 88
/** This screen replaces the sign-in page, so it has no back button. */
const header = {
  unstable_headerLeftItems: () => [{ type: 'button' as const, label: 'Close', onPress: leave }],
}

const Member = ({ user: { title, thumb } }: { user: PlexHomeUser }) => (
  <>
    <View
      aria-hidden
      className="bg-muted items-center justify-center overflow-hidden rounded-full"
      style={{ width: AVATAR_SIZE, height: AVATAR_SIZE }}
    >
      {thumb ? (
        <CachedImage uri={thumb} style={{ width: AVATAR_SIZE, height: AVATAR_SIZE }} />
      ) : (
        <Text className="text-3xl font-semibold">{Array.from(title)[0]?.toUpperCase()}</Text>
      )}
    </View>
    <Text numberOfLines={1} className="font-medium">
      {title}
    </Text>
  </>
)

type PinEntryProps = { user: PlexHomeUser; onSubmit: (pin: string) => void; onCancel: () => void }

function PinEntry({ user, onSubmit, onCancel }: PinEntryProps) {
  const [pin, setPin] = useState('')
  const isComplete = pin.length >= PIN_LENGTH
  function handleParentalPinSubmit() {
    if (isComplete) onSubmit(pin)
  }
  return (
    <View className="items-center gap-3 py-10">
      <Member user={user} />
      <Text variant="muted">Enter PIN to continue</Text>
      <Input
        accessibilityLabel="PIN"
        className="w-40 text-center text-xl"
        keyboardType="number-pad"
        maxLength={PIN_LENGTH}
        secureTextEntry
        autoFocus
        value={pin}
        onChangeText={setPin}
        onSubmitEditing={handleParentalPinSubmit}
      />
      <View className="mt-2 flex-row gap-3">
        <Button variant="outline" onPress={onCancel}>
          <Text>Cancel</Text>
        </Button>
        <Button disabled={!isComplete} onPress={handleParentalPinSubmit}>
          <Text>Continue</Text>
        </Button>
      </View>
    </View>
  )
}

function MemberChoice() {
  const dispatch = useAppDispatch()
  const navigation = useNavigation()
  const users = useAppSelector(({ plexAuth }) => plexAuth.homeUsers)
  const [waitingFor, setWaitingFor] = useState<string | null>('Loading users...')
  const [locked, setLocked] = useState<PlexHomeUser | null>(null)

  async function choose(user: PlexHomeUser, pin?: string) {
    if (user.protected && !pin) return setLocked(user)
    setWaitingFor('Switching user...')
    try {
      await dispatch(switchPlexUser({ userId: user.id, pin })).unwrap()
      if (navigation.isFocused()) router.push('/plex/select-server')
    } catch (error) {
      logger.error('Failed to switch user', error)
      void showAlert('Switch Failed', 'Could not switch to this user')
    }
    setLocked(null)
    setWaitingFor(null)
  }

  async function offer(members: readonly PlexHomeUser[] | null) {
    const [only, second] = members ?? []
    // The user may have gone elsewhere before Plex has answered, and finds the choice here after coming back
    if (navigation.isFocused()) {
      if (only && !second && !only.protected) return choose(only)
      // An account without Plex Home has no members to choose from
      if (members && !only) router.replace('/plex/select-server')
    }
    setWaitingFor(null)
  }
  const load = () =>
    dispatch(fetchHomeUsers())
      .unwrap()
      .then(offer, () => offer(null))
  const loadOnOpen = useEffectEvent(load)
  useEffect(() => {
    void loadOnOpen()
  }, [])

  if (waitingFor) return <Waiting label={waitingFor} />
  if (locked)
    return (
      <PinEntry user={locked} onSubmit={(pin) => void choose(locked, pin)} onCancel={() => setLocked(null)} />
    )
  return (
    <>
      <Text role="heading" aria-level={2} className="py-8 text-center text-2xl font-bold">
        Who's watching?
      </Text>
      {!users.length && (
        <RetryCard
          title="No Users Found"
          hint="Plex didn't return the users of this account."
          onRetry={() => void load()}
        />
      )}
      <View className="flex-row flex-wrap justify-center gap-4">
        {users.map((user) => (
          <Pressable
            key={user.id}
            role="button"
            accessibilityLabel={user.restricted ? `${user.title}, Managed` : user.title}
            className="w-[140px] items-center gap-2 rounded-2xl p-3 active:opacity-70"
            onPress={() => void choose(user)}
          >
            <Member user={user} />
            {user.restricted && <Text variant="muted">Managed</Text>}
          </Pressable>
        ))}
      </View>
    </>
  )
}

export const PlexUserSelectionScreen = () => (
  <BrowsePage>
    <Stack.Screen options={header} />
    <MemberChoice />
  </BrowsePage>
)
