import { View } from 'react-native'
import { Text, type TextProps } from '#app/ui/text/text.tsx'
import { LONG_TITLE, Specimen, SpecimenPage } from './specimen.tsx'

const variants: TextProps['variant'][] = [undefined, 'muted', 'small', 'large', 'h4', 'h3', 'h2']
const sizes = ['text-2xs', 'text-xs', 'text-sm', 'text-base', 'text-lg', 'text-xl', 'text-2xl', 'text-3xl']
const roles = ['text-primary', 'text-link', 'text-destructive', 'text-muted-foreground', 'text-foreground']

export const Texts = () => (
  <SpecimenPage>
    {variants.map((variant) => (
      <Specimen key={variant ?? 'body'} name={variant ?? 'body'} wide>
        <Text variant={variant}>The tree that grew beside the harbour wall</Text>
      </Specimen>
    ))}
    <Specimen name="sizes" wide>
      {sizes.map((size) => (
        <Text key={size} className={size}>
          {`${size}: 1,284 pages, 7 hr 12 min`}
        </Text>
      ))}
    </Specimen>
    <Specimen name="colours on each surface" wide>
      {['bg-background', 'bg-card', 'bg-popover', 'bg-secondary'].map((surface) => (
        <View key={surface} className={`${surface} rounded-card gap-1 p-3`}>
          {roles.map((role) => (
            <Text key={role} className={`${role} text-sm`}>
              {role}
            </Text>
          ))}
        </View>
      ))}
    </Specimen>
    <Specimen name="text in a text" wide>
      <Text className="text-lg">
        Read <Text className="font-semibold italic">The Voyage Out</Text> by{' '}
        <Text className="text-link underline" onPress={() => {}}>
          Virginia Woolf
        </Text>
        , published in 1915
      </Text>
    </Specimen>
    <Specimen name="cut after 1, 2 and 3 lines" wide>
      {[1, 2, 3].map((lines) => (
        <Text key={lines} numberOfLines={lines}>
          {LONG_TITLE}
        </Text>
      ))}
    </Specimen>
    <Specimen name="shrinks to fit, down to 0.6 and 0.85">
      {[0.6, 0.85].map((least) => (
        <View key={least} className="bg-card rounded-card w-40 p-3">
          <Text variant="h3" numberOfLines={1} adjustsFontSizeToFit minimumFontScale={least}>
            1,284 hr 59 min
          </Text>
        </View>
      ))}
    </Specimen>
    <Specimen name="text size: follows, at most 1.3 times, never" wide>
      <Text style={{ fontSize: 15, lineHeight: 20 }}>Chapter Seven</Text>
      <Text maxFontSizeMultiplier={1.3}>Chapter Seven</Text>
      <Text allowFontScaling={false}>Chapter Seven</Text>
    </Specimen>
  </SpecimenPage>
)
