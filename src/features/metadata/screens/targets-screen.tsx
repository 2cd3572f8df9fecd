import { Redirect, router, Stack, useLocalSearchParams } from 'expo-router'
import { useGetBookQuery } from '#app/features/library/book-endpoints.ts'
import type { EditTarget } from '#app/features/metadata/targets.ts'
import { useBookEditSession } from '#app/features/metadata/use-edit-session.ts'
import { useEditTargets } from '#app/features/metadata/use-edit-targets.ts'
import { DEVICE } from '#app/platform/system.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { FormPage, HeaderButton, Waiting } from './page-parts.tsx'

const editPage = (uuid: string, { bookUuid, all, onDevice }: EditTarget, isRoot = false) => ({
  pathname: '/book-edit/[uuid]/[copy]',
  params: {
    uuid,
    copy: bookUuid,
    ...(all && { all: '1' }),
    ...(onDevice && { device: '1' }),
    ...(isRoot && { root: '1' }),
  },
})

const TargetButton = ({ uuid, target }: { uuid: string; target: EditTarget }) => (
  <ListRow
    title={target.serverName}
    subtitle={target.reason ?? target.detail}
    disabled={!target.canEdit}
    onPress={() => router.push(editPage(uuid, target))}
  />
)

export function BookEditTargetsScreen() {
  const { uuid } = useLocalSearchParams<{ uuid: string }>()
  const { close } = useBookEditSession()
  const { data: book } = useGetBookQuery({ uuid })
  const targets = useEditTargets(book)
  const phone = targets.find(({ onDevice }) => onDevice)
  if (!book || !phone) return <Waiting />
  if (targets.length === 1) return <Redirect href={editPage(uuid, phone, true)} />

  const all = targets.find((target) => target.all)
  return (
    <FormPage>
      <Stack.Screen options={{ headerLeft: () => <HeaderButton label="Cancel" onPress={close} /> }} />
      {all && (
        <ListSection
          footer={`One form for this ${DEVICE} and every server you can edit. Each server takes the details it can hold.`}
        >
          <TargetButton uuid={uuid} target={all} />
        </ListSection>
      )}
      <ListSection
        header="Servers"
        footer="Changes the book for everyone who uses that server. Each server keeps its own details."
      >
        {targets
          .filter(({ serverUuid }) => serverUuid)
          .map((target) => (
            <TargetButton key={target.bookUuid} uuid={uuid} target={target} />
          ))}
      </ListSection>
      <ListSection
        footer={`Changes only this ${DEVICE}. Your edits replace what your servers say about this book, every time they sync, until you undo them.`}
      >
        <TargetButton uuid={uuid} target={phone} />
      </ListSection>
    </FormPage>
  )
}
