import { Pressable, View } from 'react-native'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { BookCover } from '#app/features/covers/book-cover.tsx'
import { entryCoverBooks } from '#app/features/covers/entry-formats.ts'
import { canPickFromPhotos, type CoverFormat, type PickedCover } from '#app/features/metadata/covers.ts'
import type { BookEditController } from '#app/features/metadata/use-edit-session.ts'
import { CachedImage } from '#app/ui/covers/cached-image.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { actionMenu } from '#app/ui/menus/action-menu.tsx'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'
import { Text } from '#app/ui/text/text.tsx'

type Slot = { controller: BookEditController; format: CoverFormat }
const SIZES = { audiobook: { width: 64, height: 64 }, ebook: { width: 56, height: 84 } }
const ORIGIN_TEXTS: Record<PickedCover['origin'], string> = {
  hardcover: 'from Hardcover',
  audnexus: 'from Audible',
  url: 'from the web',
  picked: 'picture',
  photos: 'picture',
}

function slotTitle({ controller, format }: Slot): string {
  if (controller.coverFormats.length < 2) return 'Cover'
  return format === 'audiobook' ? 'Audiobook Cover' : 'Ebook Cover'
}

function Thumbnail({ controller, format, copy }: Slot & { copy?: EntryBook | null }) {
  const pending = controller.pendingCovers[format]
  const size = SIZES[format]
  const kind = format === 'audiobook' ? 'audio' : 'ebook'
  const shown = copy && (controller.onDevice || controller.all ? entryCoverBooks(copy)[kind] : copy)
  return (
    <View className="bg-muted overflow-hidden rounded-md" style={size}>
      {pending ? (
        <CachedImage uri={pending.uri} fit="cover" style={size} />
      ) : (
        shown && <BookCover book={shown} kind={kind} displayWidth={size.width} style={size} />
      )}
    </View>
  )
}

export function CoverRow({ copy, ...slot }: Slot & { copy?: EntryBook | null }) {
  const { controller, format } = slot
  const pending = controller.pendingCovers[format]
  const offeredBy = controller.fillCoverSource === 'Audnexus' ? 'Audible' : controller.fillCoverSource
  const menu = actionMenu([
    canPickFromPhotos() && {
      title: 'Choose from Photos…',
      icon: 'photo.on.rectangle',
      run: () => controller.chooseCoverFromPhotos(format),
    },
    { title: 'Choose from Files…', icon: 'folder', run: () => controller.chooseCover(format) },
    { title: 'From a Web Address…', icon: 'link', run: () => controller.chooseCoverFromUrl(format) },
    controller.hasFillCover(format) && {
      title: `Use ${offeredBy}'s Cover`,
      icon: 'sparkles',
      run: () => controller.takeFillCover(format),
    },
    !!pending && {
      title: 'Keep Current Cover',
      icon: 'arrow.uturn.backward',
      run: () => controller.clearCover(format),
    },
  ])
  return (
    <ListRow
      className="py-3"
      title={slotTitle(slot)}
      subtitle={
        pending ? `New ${ORIGIN_TEXTS[pending.origin]}. Replaces the current one when you save.` : 'Current'
      }
      allowMultilineSubtitle
      leading={<Thumbnail {...slot} copy={copy} />}
      trailing={
        <AndroidMenuButton {...menu}>
          <Pressable
            role="button"
            accessibilityLabel={`Change ${slotTitle(slot)}`}
            className="min-h-11 justify-center"
          >
            <Text className="text-primary">Change</Text>
          </Pressable>
        </AndroidMenuButton>
      }
    />
  )
}

function classicStatus(pending?: PickedCover): string {
  if (!pending) return 'Current cover kept'
  return pending.origin === 'picked' || pending.origin === 'photos'
    ? pending.name
    : 'New cover, ready to send'
}

export function ClassicCoverSection(slot: Slot) {
  const { controller, format } = slot
  const pending = controller.pendingCovers[format]
  return (
    <ListSection header={slotTitle(slot)} footer="The new cover is sent when you tap Save.">
      <ListRow title={classicStatus(pending)} leading={<Thumbnail {...slot} />} />
      <ListRow title="Choose a picture…" icon="photo" onPress={() => void controller.chooseCover(format)} />
      {controller.hasFillCover(format) && (
        <ListRow
          title={`Use ${controller.fillCoverSource}'s cover`}
          icon="sparkles"
          onPress={() => void controller.takeFillCover(format)}
        />
      )}
      {pending && (
        <ListRow
          title="Keep the current cover"
          icon="arrow.uturn.backward"
          onPress={() => controller.clearCover(format)}
        />
      )}
    </ListSection>
  )
}
