import { useState, type ReactNode } from 'react'
import { View } from 'react-native'
import { G, Line, Path, Rect, Svg, Text as SvgText } from 'react-native-svg'
import { withUniwind } from 'uniwind'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { axisLabel, axisTop, type ChartBar } from './chart-scale.ts'

const HEIGHT = 132
const PLOT_LEFT = 34
const PLOT_RIGHT_MARGIN = 2
const BASELINE = 110
const PLOT_HEIGHT = 100
const LABEL_Y = 129
const FONT = { fontSize: 9, fontFamily: 'Source Sans 3' }

type Props = {
  data: readonly ChartBar[]
  color?: string
  mutedColor?: string
  /** Shows only the label of every nth bar. */
  labelEvery?: number
  highlightPeak?: boolean
}

function BarChart({
  data,
  color = '#5856d6',
  mutedColor = '#8e8e93',
  labelEvery,
  highlightPeak = true,
}: Props) {
  const [width, setWidth] = useState(0)
  const peak = Math.max(0, ...data.map((bar) => bar.seconds))
  const peakIndex = highlightPeak && peak > 0 ? data.findIndex((bar) => bar.seconds === peak) : -1
  const top = axisTop(peak)
  const gap = data.length > 20 ? 1.5 : 3
  const plotWidth = Math.max(0, width - PLOT_LEFT - PLOT_RIGHT_MARGIN)
  const barWidth = data.length ? Math.max(1, (plotWidth - gap * (data.length - 1)) / data.length) : 0
  const line = { x1: PLOT_LEFT, x2: width - PLOT_RIGHT_MARGIN, stroke: mutedColor }
  return (
    <View style={{ height: HEIGHT }} onLayout={({ nativeEvent }) => setWidth(nativeEvent.layout.width)}>
      {width > 0 && (
        <Svg width={width} height={HEIGHT} style={{ overflow: 'visible', direction: 'ltr' }}>
          {[top, top / 2].map((value) => {
            const y = BASELINE - (value / top) * PLOT_HEIGHT
            return (
              <G key={value}>
                <Line {...line} y1={y} y2={y} strokeOpacity={0.2} />
                <SvgText {...FONT} x={PLOT_LEFT - 6} y={y + 3.5} textAnchor="end" fill={mutedColor}>
                  {axisLabel(value)}
                </SvgText>
              </G>
            )
          })}
          <Line {...line} y1={BASELINE} y2={BASELINE} strokeOpacity={0.35} />
          {data.map(({ seconds, label }, index) => {
            const x = PLOT_LEFT + index * (barWidth + gap)
            return (
              <G key={index}>
                {seconds > 0 ? (
                  <Path
                    d={risingBar(x, barWidth, Math.max(2, (seconds / top) * PLOT_HEIGHT))}
                    fill={color}
                    fillOpacity={index === peakIndex ? 1 : 0.55}
                  />
                ) : (
                  <Rect
                    x={x}
                    y={BASELINE - 2}
                    width={barWidth}
                    height={2}
                    fill={mutedColor}
                    fillOpacity={0.25}
                  />
                )}
                {label !== '' && (!labelEvery || index % labelEvery === 0) && (
                  <SvgText {...FONT} x={x + barWidth / 2} y={LABEL_Y} textAnchor="middle" fill={mutedColor}>
                    {label}
                  </SvgText>
                )}
              </G>
            )
          })}
        </Svg>
      )}
    </View>
  )
}

/** Returns the path of a bar whose upper corners are rounded. */
function risingBar(x: number, width: number, height: number) {
  const radius = Math.min(2, width / 2)
  return `M${x} ${BASELINE}v${radius - height}q0 ${-radius} ${radius} ${-radius}h${width - 2 * radius}q${radius} 0 ${radius} ${radius}v${height - radius}z`
}

const ThemedBarChart = withUniwind(BarChart, {
  color: { fromClassName: 'className', styleProperty: 'color' },
  mutedColor: { fromClassName: 'mutedClassName', styleProperty: 'color' },
})
/** A bar chart of reading times in the colours of the theme. */
export const StatsBarChart = (props: Props) => (
  <ThemedBarChart className="text-primary" mutedClassName="text-muted-foreground" {...props} />
)

/** Frames a chart with its title and a summary. */
export const StatsChartCard = ({
  header,
  title,
  summary,
  footer,
  children,
}: {
  header: string
  title: string
  summary?: string
  footer?: string
  children: ReactNode
}) => (
  <ListSection header={header} {...(footer && { footer })}>
    <View className="gap-3 px-4 py-3">
      <View className="flex-row items-baseline justify-between gap-3">
        <Text className="shrink text-sm font-semibold">{title}</Text>
        {!!summary && (
          <Text variant="muted" className="web:rtl:text-left shrink text-right text-sm">
            {summary}
          </Text>
        )}
      </View>
      {children}
    </View>
  </ListSection>
)
