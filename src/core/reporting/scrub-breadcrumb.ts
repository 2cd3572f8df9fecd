import type { Breadcrumb } from '@sentry/browser'
import { redactErrorText } from '#app/lib/errors/redaction.ts'
import { recordOf } from '#app/lib/json/loose-json.ts'
import { sanitizeCleanupData, sanitizeTrailData } from './trail-fields.ts'

/** Keeps the fixed words of a URL's path; host, query and anything that may be an id go. */
function urlPathPattern(url: string): string {
  const [path = ''] = url.replace(/^[a-z][a-z\d+.-]*:\/\/[^/?#]*/i, '').split(/[?#]/)
  const segments = path.split('/').filter(Boolean).slice(0, 8)
  return `/${segments.map((segment) => (/^([a-z][a-z_-]{0,23}|v\d\d?)$/.test(segment) ? segment : ':id')).join('/')}`
}

function scrubTouchPath(path: unknown): Record<string, unknown>[] | undefined {
  if (!Array.isArray(path)) return undefined
  return path.map((element) =>
    Object.fromEntries(
      Object.entries(recordOf(element)).filter(
        ([key, value]) => ['name', 'element', 'file'].includes(key) && typeof value === 'string',
      ),
    ),
  )
}

function scrubTouch(data: Breadcrumb['data']): Breadcrumb {
  const path = scrubTouchPath(data?.path)
  const name = path?.[0]?.name
  const clickCount: unknown = data?.clickCount
  return {
    message: `Touch event within element: ${typeof name === 'string' ? name : 'unknown'}`,
    data: { ...(path && { path }), ...(typeof clickCount === 'number' && { clickCount }) },
  }
}

function scrubbedFields({ category, message, data }: Breadcrumb): Breadcrumb {
  switch (category) {
    case 'library-cleanup':
      return { message: 'Library cleanup outcome', data: sanitizeCleanupData(data) }
    case 'repro':
      return { data: sanitizeTrailData(data) }
    case 'touch':
    case 'ui.multiClick':
      return scrubTouch(data)
    case 'xhr':
    case 'fetch':
    case 'http':
      return typeof data?.url === 'string' ? { data: { ...data, url: urlPathPattern(data.url) } } : {}
    case 'log':
    case 'log.capped':
    case 'console':
      // Stricter than the log file, which may name servers and paths since it stays on the device
      return typeof message === 'string' ? { message: redactErrorText(message) } : {}
    default:
      return {}
  }
}

/** Every breadcrumb passes through here before it is kept. Never throws. */
export function scrubBreadcrumb(crumb: Breadcrumb): Breadcrumb {
  try {
    return { ...crumb, ...scrubbedFields(crumb) }
  } catch {
    return { ...crumb, message: '[redacted] (scrub failed)', data: {} }
  }
}
