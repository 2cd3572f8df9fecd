import { Pressable, View } from 'react-native'
import { downloadErrorExplanation, needsSignIn } from '#app/features/library/download-status.ts'
import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { BookThumbnailImage } from '#app/features/shelves/book-thumbnail.tsx'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { coverHeightForWidth } from '#app/ui/covers/cover-metrics.ts'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ReadaloudIcon } from '#app/ui/icons/readaloud-icon.tsx'
import { ProgressBar } from '#app/ui/messages/progress-bar.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { type DownloadListRow, formatLabel, statusText } from './row-model.ts'
import { canRetry, type DownloadActions } from './use-download-actions.ts'

const COVER_WIDTH = 40

export const CheckMark = ({ checked, size }: { checked: boolean; size: number }) => (
  <Icon
    name={checked ? 'checkmark.circle.fill' : 'circle'}
    size={size}
    className={checked ? 'text-primary' : 'text-muted-foreground'}
  />
)

function FormatIcon({ row, className }: { row: DownloadListRow; className: string }) {
  if (row.format === 'readaloud') return <ReadaloudIcon size={13} className={className} />
  const name = row.isPodcast ? 'mic.fill' : row.format === 'audiobook' ? 'headphones' : 'book'
  return <Icon name={name} size={13} className={className} />
}

type Control = { label: string; onPress: () => unknown }
const RowButton = ({ icon, label, onPress }: Control & { icon: string }) => (
  <Pressable
    role="button"
    accessibilityLabel={label}
    onPress={onPress}
    className="size-11 items-center justify-center rounded-full active:opacity-60"
  >
    <Icon name={icon} size={18} className="text-muted-foreground" />
  </Pressable>
)
const RowLink = ({ text, label, onPress }: Control & { text: string }) => (
  <Pressable role="button" accessibilityLabel={label} onPress={onPress} className="py-1 active:opacity-60">
    <Text className="text-primary text-xs font-medium">{text}</Text>
  </Pressable>
)

function removeLabel({ narration, status }: DownloadListRow): string {
  if (narration) return status === 'ERROR' ? 'Discard failed audio' : 'Stop generating audio'
  return status === 'DOWNLOADED' ? 'Remove download' : 'Cancel download'
}

/** With `selection` a press selects the row, and its own controls are hidden. */
export function DownloadRowView({
  row,
  actions,
  selection,
}: {
  row: DownloadListRow
  actions: DownloadActions
  selection?: { selected: boolean; toggle: () => void }
}) {
  const { tabPush } = useTabRouter()
  const { title, book, status, lastError, serverUuid } = row
  const failed = status === 'ERROR'
  const tint = failed ? 'text-destructive' : 'text-muted-foreground'
  const author = book?.authors[0]?.name
  return (
    <View className="py-2 ps-4 pe-2">
      <View className="flex-row items-center">
        <Pressable
          role={selection ? 'checkbox' : 'button'}
          aria-checked={selection?.selected}
          accessibilityLabel={selection && `${title}, ${formatLabel(row)}`}
          disabled={actions.busy}
          onPress={selection?.toggle ?? (() => tabPush(`book/${row.bookUuid}`))}
          className="flex-1 flex-row items-center gap-3 active:opacity-60"
        >
          {selection && <CheckMark checked={selection.selected} size={24} />}
          <View
            aria-hidden
            className={cn('justify-center', !book && 'bg-secondary rounded')}
            style={{ width: COVER_WIDTH, height: coverHeightForWidth(COVER_WIDTH) }}
          >
            {book && <BookThumbnailImage book={book} width={COVER_WIDTH} radius={4} />}
          </View>
          <View className="flex-1 gap-0.5">
            <Text numberOfLines={1} className="font-medium">
              {title}
            </Text>
            {!!author && (
              <Text numberOfLines={1} className="text-muted-foreground text-sm">
                {author}
              </Text>
            )}
            <View className="flex-row items-center gap-1.5">
              <FormatIcon row={row} className={tint} />
              <Text className={cn('shrink text-xs', tint)}>{statusText(row)}</Text>
            </View>
            {(status === 'DOWNLOADING' || (status === 'GENERATING' && !!row.narration?.total)) && (
              <ProgressBar progress={row.progress} className="mt-1 h-[3px]" />
            )}
          </View>
        </Pressable>
        {!selection && canRetry(row) && (
          <RowButton icon="arrow.clockwise" label="Retry download" onPress={() => actions.retryRow(row)} />
        )}
        {!selection && (
          <RowButton
            icon={status === 'DOWNLOADED' ? 'trash' : 'xmark'}
            label={removeLabel(row)}
            onPress={() => actions.removeRow(row)}
          />
        )}
      </View>
      {!selection && (failed || (status === 'QUEUED' && row.failedAttempts > 0)) && (
        <View className="ms-13 flex-row gap-4">
          {failed && !!serverUuid && needsSignIn(lastError) && (
            <RowLink
              text="Sign in again"
              label={`Sign in again to download ${title}`}
              onPress={() => tabPush(`server-detail/${serverUuid}`)}
            />
          )}
          <RowLink
            text="Error details"
            label={`Error details for ${title}`}
            onPress={() => showAlert('Download error', downloadErrorExplanation(lastError))}
          />
        </View>
      )}
    </View>
  )
}
