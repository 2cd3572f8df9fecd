import { IS_ANDROID } from '#app/platform/system.ts'
import { cn } from '#app/ui/theme/variants.ts'
import { Icon } from './icon.tsx'

export const BACK_ICON = IS_ANDROID ? 'arrow.left' : 'chevron.left'

/** For a row that shows or hides what is below it. */
export function disclosureIcon(isOpen: boolean): string {
  if (IS_ANDROID) return isOpen ? 'chevron.up' : 'chevron.down'
  return isOpen ? 'chevron.down' : 'chevron.right'
}

/** At the end of a row that leads to another page. Android's rows have none. */
export const RowChevron = ({ size = 16, className }: { size?: number; className?: string }) =>
  !IS_ANDROID && <Icon name="chevron.right" size={size} className={cn('text-muted-foreground', className)} />
