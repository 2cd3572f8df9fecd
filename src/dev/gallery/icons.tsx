import { View } from 'react-native'
import { Icon } from '#app/ui/icons/icon.tsx'
import { MATERIAL_SYMBOL_MAP } from '#app/ui/icons/symbols.ts'
import { Text } from '#app/ui/text/text.tsx'
import { Specimen, SpecimenPage } from './specimen.tsx'

const sizes = [16, 20, 24, 32, 44]

export const Icons = () => (
  <SpecimenPage>
    <Specimen name="sizes">
      {sizes.map((size) => (
        <Icon key={size} name="book" size={size} />
      ))}
      {sizes.map((size) => (
        <Icon key={size} name="bookmark.fill" size={size} className="text-primary" />
      ))}
    </Specimen>
    <Specimen name="outlined, filled, a colour of its own, an unknown name">
      <Icon name="heart" size={24} />
      <Icon name="heart" size={24} filled />
      <Icon name="heart.fill" size={24} filled={false} />
      <Icon name="heart.fill" size={24} color="#e11d48" />
      <Icon name="no.such.symbol" size={24} accessibilityLabel="Unknown" />
    </Specimen>
    <Specimen name="all symbols">
      {Object.keys(MATERIAL_SYMBOL_MAP).map((name) => (
        <View key={name} className="w-20 items-center gap-1">
          <Icon name={name} size={24} />
          <Text variant="muted" className="text-2xs text-center" numberOfLines={2}>
            {name}
          </Text>
        </View>
      ))}
    </Specimen>
  </SpecimenPage>
)
