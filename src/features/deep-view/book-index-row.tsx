import { Pressable } from 'react-native'
import type { DeepViewQueueSnapshot } from '#app/features/deep-view/queue/snapshot.ts'
import {
  deepViewAudioIndexRequested,
  deepViewIndexRequested,
  deepViewIndexStopped,
} from '#app/store/actions.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'
import { systemIcon } from '#app/ui/menus/menu-config.ts'
import { Text } from '#app/ui/text/text.tsx'
import { bookIndexRowView, type IndexRowTone } from './book-index-view.ts'
import type { BookIndexPlan } from './planning.ts'

const TONE_ICONS: Record<IndexRowTone, string> = {
  none: 'text.magnifyingglass',
  working: 'hourglass',
  text: 'checkmark.circle',
  audio: 'quote.bubble',
  failed: 'exclamationmark.triangle',
}
const OFFERS = {
  text: { icon: 'text.magnifyingglass', request: deepViewIndexRequested },
  audio: { icon: 'quote.bubble', request: deepViewAudioIndexRequested },
}

/** Shows the state of one book's index, with a button that starts or stops indexing. */
export function BookIndexRow({
  plan,
  title,
  queue,
}: {
  plan: BookIndexPlan
  title: string
  queue: DeepViewQueueSnapshot
}) {
  const dispatch = useAppDispatch()
  const { subtitle, tone, action } = bookIndexRowView(plan, queue)
  const { offer } = plan
  const row = { title, subtitle, icon: TONE_ICONS[tone], allowMultilineSubtitle: true }

  if (action?.kind === 'stop')
    return (
      <ListRow
        {...row}
        trailing={
          <Pressable
            role="button"
            hitSlop={12}
            accessibilityLabel={`Stop indexing ${title}`}
            onPress={() => dispatch(deepViewIndexStopped({ bookUuid: action.bookUuid }))}
          >
            <Text className="text-primary">Stop</Text>
          </Pressable>
        }
      />
    )
  if (!action || offer.kind === 'none') return <ListRow {...row} />

  const { item, ...heading } = action.menu
  const { icon, request } = OFFERS[offer.kind]
  return (
    <AndroidMenuButton
      menuConfig={{
        ...heading,
        menuItems: [
          {
            actionKey: item.actionKey,
            actionTitle: item.title,
            actionSubtitle: item.subtitle,
            ...systemIcon(icon),
          },
        ],
      }}
      onPressMenuItem={() => dispatch(request({ jobs: [offer.job] }))}
    >
      <ListRow {...row} trailing={<Text className="text-primary">{action.label}</Text>} />
    </AndroidMenuButton>
  )
}
