import { useTabRouter } from '#app/features/navigation/tab-router.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'

export function SignInAgainRow() {
  const { tabPush } = useTabRouter()
  return (
    <ListRow
      title="Sign in to Patreon again"
      subtitle="Your Patreon session has expired."
      onPress={() => tabPush('patreon-login')}
    />
  )
}
