import type { ReactNode } from 'react'
import { ScrollView, View } from 'react-native'
import { Text } from '#app/ui/text/text.tsx'

export const SpecimenPage = ({ children }: { children: ReactNode }) => (
  <ScrollView className="flex-1" contentContainerClassName="gap-6 p-4 pb-20">
    {children}
  </ScrollView>
)

/** Shows a component in one state, with a label. */
export const Specimen = ({
  name,
  children,
  wide = false,
}: {
  name: string
  children: ReactNode
  /** Each uses the width of the page, one below another. */
  wide?: boolean
}) => (
  <View className="gap-2">
    <Text variant="muted" className="text-xs">
      {name}
    </Text>
    <View className={wide ? 'gap-3' : 'flex-row flex-wrap items-center gap-3'}>{children}</View>
  </View>
)

export const LONG_WORD = 'Donaudampfschifffahrtsgesellschaftskapitänsmütze'
export const LONG_TITLE =
  'The Life and Strange Surprizing Adventures of Robinson Crusoe, of York, Mariner: Who lived Eight and Twenty Years, all alone in an un-inhabited Island on the Coast of America, near the Mouth of the Great River of Oroonoque; Having been cast on Shore by Shipwreck, wherein all the Men perished but himself. With An Account how he was at last as strangely deliver’d by Pyrates. Written by Himself'
