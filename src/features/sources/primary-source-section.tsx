import type { BookFormat, ServerProvider } from '#app/database/schema.ts'
import { parsePreferred } from '#app/database/servers/preferred-formats.ts'
import { getServerDisplayName, serversOfSource } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { SwitchRow } from '#app/features/settings/rows.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { useListServersQuery, useSetServersPrimaryForMutation } from './server-endpoints.ts'

/** Null: its books are on no other source. */
const OFFERED_FORMATS: Record<ServerProvider, BookFormat[] | null> = {
  storyteller_manual: ['readaloud', 'ebook', 'audiobook'],
  lectern_cloud: ['readaloud', 'ebook', 'audiobook'],
  bookorbit_manual: ['ebook', 'audiobook', 'readaloud'],
  opds_manual: ['ebook'],
  plex_manual: ['audiobook'],
  audiobookshelf_manual: ['audiobook'],
  patreon_manual: null,
}
const ROWS = {
  ebook: { title: 'Primary for Ebooks', icon: 'book.closed' },
  audiobook: { title: 'Primary for Audiobooks', icon: 'headphones' },
  readaloud: { title: 'Primary for Readalouds', icon: 'text.book.closed' },
}

export function PrimarySourceSection({ server }: { server: Server }) {
  const { data: allServers = [] } = useListServersQuery()
  const [setPrimary] = useSetServersPrimaryForMutation()
  const formats = OFFERED_FORMATS[server.provider]
  if (!formats) return null
  const serverUuids = serversOfSource(server, allServers).map(({ uuid }) => uuid)
  return (
    <ListSection
      header="Primary Source"
      footer="When a book is on more than one source, that format comes from this server. A copy you pick on a book's Formats tab still wins for that book."
    >
      {formats.map((format) => {
        const holders = allServers.filter(({ preferredFormats }) =>
          parsePreferred(preferredFormats).has(format),
        )
        const isOn = holders.some(({ uuid }) => serverUuids.includes(uuid))
        return (
          <SwitchRow
            key={format}
            {...ROWS[format]}
            subtitle={!isOn && holders[0] ? `Now ${getServerDisplayName(holders[0])}` : undefined}
            value={isOn}
            onValueChange={(on) => setPrimary({ serverUuids, format, on }).unwrap()}
          />
        )
      })}
    </ListSection>
  )
}
