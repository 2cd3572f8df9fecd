import type { ReactNode } from 'react'
import { View } from 'react-native'
import { IS_ANDROID } from '#app/platform/system.ts'
import { TextClassContext } from '#app/ui/text/text.tsx'
import { cn } from '#app/ui/theme/variants.ts'

/** A line of a `ListSection` that can't be pressed. It is smaller than a row, except on Android. */
export const StatusLine = ({ children }: { children: ReactNode }) => (
  <TextClassContext value={IS_ANDROID ? '' : 'text-sm'}>
    <View
      className={cn(
        'flex-row flex-wrap content-center items-center gap-x-2 px-5 py-2',
        IS_ANDROID ? 'min-h-16' : 'min-h-11',
      )}
    >
      {children}
    </View>
  </TextClassContext>
)
