import { Pressable, View } from 'react-native'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { TabLink } from '#app/ui/tabs/tab-link.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { IconHeading } from './pieces.tsx'

type Named = { uuid: string; name: string }
export type RelationsProps = {
  series: readonly (Named & { position: number | null })[]
  tagsToShow: readonly Named[]
  tagsMoreNeeded: boolean
  showTagsMore: boolean
  numTagsHidden: number
  onToggleTagsMore: () => void
}

const CHIP = 'h-9 max-w-full rounded-full px-3.5'

export const BookRelationsSections = ({
  series,
  tagsToShow,
  tagsMoreNeeded,
  showTagsMore,
  numTagsHidden,
  onToggleTagsMore,
}: RelationsProps) => (
  <>
    {series.length > 0 && (
      <ListSection header={<IconHeading icon="square.stack" title="Series" />}>
        {series.map(({ uuid, name, position }) => (
          <TabLink
            key={`${uuid}:${position}`}
            asChild
            href={{ pathname: 'series/[uuid]', params: { uuid, name } }}
          >
            <Pressable
              role="link"
              className="hover:bg-foreground/5 min-h-12 flex-row items-center gap-3 px-5 py-2.5 -outline-offset-2 active:opacity-70"
            >
              <Text numberOfLines={2} className="flex-1 text-sm font-medium">
                {name}
              </Text>
              {position !== null && (
                <Text variant="muted" className="text-sm tabular-nums">{`#${position}`}</Text>
              )}
            </Pressable>
          </TabLink>
        ))}
      </ListSection>
    )}
    {tagsToShow.length > 0 && (
      <ListSection header={<IconHeading icon="tag" title="Tags" />}>
        <View className="flex-row flex-wrap gap-2 p-4">
          {tagsToShow.map(({ uuid, name }) => (
            <TabLink key={uuid} asChild href={{ pathname: 'tag/[uuid]', params: { uuid, name } }}>
              <Button role="link" variant="secondary" size="sm" className={CHIP}>
                <Text numberOfLines={1}>{name}</Text>
              </Button>
            </TabLink>
          ))}
          {tagsMoreNeeded && (
            <Button
              variant="outline"
              size="sm"
              className={CHIP}
              aria-expanded={showTagsMore}
              onPress={onToggleTagsMore}
            >
              <Icon name={showTagsMore ? 'chevron.left' : 'chevron.right'} size={12} />
              <Text>{showTagsMore ? 'Fewer tags' : `More tags (${numTagsHidden})`}</Text>
            </Button>
          )}
        </View>
      </ListSection>
    )}
  </>
)
