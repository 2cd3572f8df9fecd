import { daysToBars } from '#app/ui/charts/chart-scale.ts'
import { StatsBarChart, StatsChartCard } from '#app/ui/charts/charts.tsx'
import { SpecimenPage } from './specimen.tsx'

const DAY = 86_400_000
const days = (count: number) =>
  Array.from({ length: count }, (_, day) => ({
    seconds: day % 5 === 3 ? 0 : ((day * 37) % 90) * 60,
    dayStartMs: Date.UTC(2026, 2, 1) + day * DAY,
  }))
const short = (ms: number) =>
  new Date(ms).toLocaleDateString('en', { month: 'short', day: 'numeric', timeZone: 'UTC' })
const hours = Array.from({ length: 24 }, (_, hour) => ({ seconds: hour * 100, label: String(hour) }))

export const Charts = () => (
  <SpecimenPage>
    <StatsChartCard
      header="Reading"
      title="Time per day"
      summary="14 days, 8 h"
      footer="Listening counts too."
    >
      <StatsBarChart data={daysToBars(days(14), short)} />
    </StatsChartCard>
    <StatsChartCard header="Reading" title="By hour of day">
      <StatsBarChart data={hours} labelEvery={6} highlightPeak={false} />
    </StatsChartCard>
    <StatsChartCard header="Nothing yet" title="Time per day" summary="0 min">
      <StatsBarChart
        data={daysToBars(
          days(14).map((day) => ({ ...day, seconds: 0 })),
          short,
        )}
      />
    </StatsChartCard>
  </SpecimenPage>
)
