import { clamp } from 'es-toolkit/math'
import { View } from 'react-native'
import Svg, { Path } from 'react-native-svg'
import { IS_ANDROID } from '#app/platform/system.ts'
import { useColorTheme } from '#app/ui/theme/color-theme.ts'

const wave = `M0 4 q2 -4 4 0${' t4 0'.repeat(120)}`

/** A wave up to the fraction, flat after it. */
function WavyLine({ fraction }: { fraction: number }) {
  const { primary: color } = useColorTheme()
  return (
    <View aria-hidden className="h-2 flex-row items-center gap-1">
      <View className="h-2 overflow-hidden" style={{ width: `${clamp(fraction, 0, 1) * 100}%` }}>
        <Svg width={484} height={8}>
          <Path d={wave} stroke={color} strokeWidth={2} fill="none" />
        </Svg>
      </View>
      <View className="bg-secondary h-0.5 flex-1 rounded-full" />
    </View>
  )
}

/** The progress line of Material. Bars of other systems have none. */
export const WavyProgress = (line: { fraction: number }) => IS_ANDROID && <WavyLine {...line} />
