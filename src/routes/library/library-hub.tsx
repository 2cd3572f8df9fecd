import { SOURCE_HOMES_ENABLED } from '#app/core/build-flags.ts'
import { useHomeSearchInput } from '#app/features/navigation/search.tsx'
import { LaterScreen } from '#app/routes/later-screen.tsx'

/** The library tab begins with where the books come from, and turns into their list once something is searched. */
export function LibraryHubScreen() {
  const searched = useHomeSearchInput().trim()
  return <LaterScreen title={SOURCE_HOMES_ENABLED && !searched ? 'Servers & Sources' : 'Library'} first />
}
