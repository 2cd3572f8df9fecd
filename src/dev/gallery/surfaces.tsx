import { View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { GlassCard, GlassCardBar, type GlassTone } from '#app/ui/theme/glass.tsx'
import { Specimen, SpecimenPage } from './specimen.tsx'

const tones: GlassTone[] = ['base', 'raised', 'floating', 'glass', 'inset']

export const Surfaces = () => (
  <SpecimenPage>
    <Specimen name="tones on the page">
      {tones.map((tone) => (
        <GlassCard key={tone} tone={tone} className="w-40 gap-1 p-4">
          <Text>{tone}</Text>
          <Text variant="muted" className="text-sm">
            3 books
          </Text>
        </GlassCard>
      ))}
    </Specimen>
    <Specimen name="over other content" wide>
      <View className="rounded-card w-full flex-row flex-wrap gap-3 overflow-hidden bg-linear-to-br from-amber-300 via-rose-500 to-indigo-900 p-4">
        {tones.map((tone) => (
          <GlassCard key={tone} tone={tone} className="w-35 gap-1 p-4">
            <Text>{tone}</Text>
            <Text variant="muted" className="text-sm">
              3 books
            </Text>
          </GlassCard>
        ))}
        <GlassCardBar className="h-14 w-full flex-row items-center gap-3 px-5">
          <Icon name="play.fill" size={24} />
          <Text className="flex-1">A bar</Text>
          <Text variant="muted">12:04</Text>
        </GlassCardBar>
      </View>
    </Specimen>
  </SpecimenPage>
)
