export const TWO_PAGE_SPREAD_MIN_POINTS = 700

/** How many pages stand side by side: "1", "2", or "auto" to let the view decide. */
export function voduroColumnCount({
  isDuo,
  isPad,
  hinge,
  landscape,
  saved,
  landscapePages,
}: {
  isDuo: boolean
  isPad: boolean
  hinge?: string | null
  landscape: boolean
  saved?: string | number | null
  landscapePages?: 'one' | 'two'
}): string | undefined {
  const spread = landscape && landscapePages !== 'one'
  if (isDuo) return hinge === 'partiallyOpen' || (hinge === 'fullyOpen' && spread) ? '2' : '1'
  if (isPad) return spread ? 'auto' : '1'
  return saved?.toString()
}

export const offersTwoPageSpread = (device: {
  isIOS: boolean
  isDuo: boolean
  isPad: boolean
  longerEdge: number
  minPoints: number
}): boolean => device.isIOS && (device.isDuo || device.isPad || device.longerEdge >= device.minPoints)

const MARGIN_BASE_PX = 0
const MARGIN_STEP_PX = 8
export const MARGIN_MIN_STEP = 0
export const MARGIN_MAX_STEP = 15
export const pxToMarginStep = (px = MARGIN_BASE_PX) => Math.round((px - MARGIN_BASE_PX) / MARGIN_STEP_PX)
export const marginStepToPx = (step: number) => MARGIN_BASE_PX + step * MARGIN_STEP_PX

export const TEXT_SCALE = { min: 0.7, max: 2 }
