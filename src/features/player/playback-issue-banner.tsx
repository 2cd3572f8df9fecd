import { WarningCard } from '#app/ui/messages/warning-card.tsx'

export const PlaybackIssueBanner = (issue: { message: string; onPress?: () => void }) => (
  // Two lines, because the end of the message says what to do
  <WarningCard kind="problem" numberOfLines={2} {...issue} />
)
