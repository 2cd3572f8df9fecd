import type { ReactElement, ReactNode } from 'react'
import { Pressable, View } from 'react-native'
import { serverColorHex } from '#app/database/servers/server-colors.ts'
import type { CreationMenuKey } from '#app/features/library/creation-view.ts'
import type { EntryFormatRow } from '#app/features/library/format-rows.ts'
import { FORMAT_WORD } from '#app/features/library/format-texts.ts'
import { THIS_DEVICE } from '#app/features/library/source-names.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { ActionMenu, actionMenu } from '#app/ui/menus/action-menu.tsx'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'
import { ProgressLine } from './pieces.tsx'

export type CreationActionKey = CreationMenuKey | 'align' | 'review'
export type FormatRowHandlers = {
  onDownload: (row: EntryFormatRow) => void
  onRemove: (row: EntryFormatRow) => void
  onCancel: (row: EntryFormatRow) => void
  onCreate: (row: EntryFormatRow) => void
  /** Without this, no row has a button to request its format. */
  onRequest?: (row: EntryFormatRow) => void
  onCreationAction: (row: EntryFormatRow, key: CreationActionKey) => void
  onChooseCopy: (row: EntryFormatRow, holderUuid: string) => void
}
type LineProps = { row: EntryFormatRow; handlers: FormatRowHandlers }

/** Shows one line for each format: its source, its status and the most useful action. */
export function EntryFormatsCard({
  rows,
  highlightUuid = null,
  footer = null,
  ...handlers
}: FormatRowHandlers & {
  rows: readonly EntryFormatRow[]
  highlightUuid?: string | null
  footer?: ReactNode
}) {
  if (!rows.length && !footer) return null
  return (
    <ListSection header="Sources">
      {/* One child: the lines draw their own separators, and the footer may turn out empty */}
      <View>
        {rows.map((row, index) => (
          <View
            key={`${row.format}:${row.holderUuid ?? 'none'}`}
            className={cn(!!row.holderUuid && row.holderUuid === highlightUuid && 'bg-primary/10')}
          >
            {index > 0 && <View className="bg-foreground/12 ms-15 h-px" />}
            <FormatLine row={row} handlers={handlers} />
          </View>
        ))}
        {footer}
      </View>
    </ListSection>
  )
}

const FORMAT_ICONS = { ebook: 'book.closed', audiobook: 'headphones', readaloud: 'text.book.closed' }

function FormatLine({ row, handlers }: LineProps) {
  const exists = row.state !== 'not-created'
  // For a file on the device, the status line says that already
  const showsSource = !!row.sourceLine && !(row.sourceLine === THIS_DEVICE && row.state === 'on-device')
  const progress = row.progress ?? row.creation?.progress ?? null
  return (
    <View className="min-h-16 flex-row items-center gap-3 px-4 py-2.5">
      <View
        role="img"
        accessibilityLabel={FORMAT_WORD[row.format]}
        className={cn('size-8 items-center justify-center rounded-lg', !exists && 'bg-muted')}
        style={
          exists && { backgroundColor: serverColorHex({ provider: row.provider, color: row.sourceColor }) }
        }
      >
        <Icon
          name={FORMAT_ICONS[row.format]}
          size={17}
          className={exists ? 'text-white' : 'text-muted-foreground'}
        />
      </View>
      <View className="min-w-0 flex-1 gap-1.5">
        <CopyChooser row={row} handlers={handlers}>
          <View>
            <View className="flex-row items-center gap-1">
              <Text numberOfLines={1} className="shrink text-sm font-semibold">
                {FORMAT_WORD[row.format]}
                {!!row.fileType && (
                  <Text variant="muted" className="font-normal">{` · ${row.fileType}`}</Text>
                )}
              </Text>
              {row.copies.length > 1 && (
                <Icon name="chevron.up.chevron.down" size={13} className="text-muted-foreground" />
              )}
            </View>
            {showsSource && (
              <Text variant="muted" numberOfLines={1} className="text-xs">
                {row.sourceLine}
              </Text>
            )}
            <Text variant="muted" numberOfLines={2} className="text-xs">
              {row.subtitle}
            </Text>
          </View>
        </CopyChooser>
        {progress !== null && <ProgressLine percent={progress} />}
      </View>
      <Control row={row} handlers={handlers} />
      <CreationMenu row={row} handlers={handlers} />
    </View>
  )
}

function CopyChooser({ row, handlers, children }: LineProps & { children: ReactElement }) {
  if (IS_ANDROID || row.copies.length < 2) return children
  const choices = row.copies.map(({ holderUuid, sourceName, detail }) => ({
    title: sourceName,
    subtitle: detail ?? undefined,
    checked: holderUuid === row.holderUuid,
    run: () => handlers.onChooseCopy(row, holderUuid),
  }))
  return (
    <AndroidMenuButton {...actionMenu(choices, `Use the ${row.format} from`)}>
      <Pressable
        role="button"
        accessibilityHint={`Chooses which copy of the ${row.format} to use`}
        className="active:opacity-60"
      >
        {children}
      </Pressable>
    </AndroidMenuButton>
  )
}

function Control({ row, handlers }: LineProps) {
  const { action, title } = row
  if (!action) return null
  const creationAction = (key: CreationActionKey) => () => handlers.onCreationAction(row, key)
  const { text, label, run } = {
    download: { text: 'Download', label: `Download ${title}`, run: handlers.onDownload },
    remove: { text: 'Remove', label: `Remove ${title} from this device`, run: handlers.onRemove },
    cancel: { text: 'Cancel', label: `Cancel the ${title} download`, run: handlers.onCancel },
    create: { text: 'Create', label: 'Create a readaloud', run: handlers.onCreate },
    request: { text: 'Request', label: `Request the ${row.format}`, run: handlers.onRequest },
    align: { text: 'Align', label: 'Align the readaloud', run: creationAction('align') },
    retry: { text: 'Retry', label: 'Retry the readaloud', run: creationAction('retry') },
    review: { text: 'Review', label: 'Review the readaloud', run: creationAction('review') },
  }[action]
  if (!run) return null
  return (
    <Button
      size="sm"
      variant={action === 'cancel' ? 'ghost' : 'outline'}
      accessibilityLabel={label}
      onPress={() => run(row)}
      className="h-9 rounded-full px-3.5"
    >
      <Text className={cn(action === 'cancel' && 'text-muted-foreground')}>{text}</Text>
    </Button>
  )
}

const CREATION_ITEMS = {
  pause: { title: 'Pause', icon: 'pause.fill' },
  resume: { title: 'Resume', icon: 'play.fill' },
  front: { title: 'Move to Front of Queue', icon: 'arrow.up.to.line' },
  retry: { title: 'Retry', icon: 'arrow.clockwise' },
  cancel: { title: 'Cancel…', icon: 'xmark.circle', destructive: true },
}

const CreationMenu = ({ row, handlers }: LineProps) => (
  <ActionMenu
    label="Readaloud creation options"
    actions={(row.creation?.menu ?? []).map((key) => ({
      ...CREATION_ITEMS[key],
      run: () => handlers.onCreationAction(row, key),
    }))}
  />
)
