import type { NavigationState } from './tab-links.ts'

/** Describes the navigators and their screens in one line, for the log. */
export function routeSummary(state: NavigationState | undefined, depth = 3): string {
  if (!state) return '(none)'
  const focused = state.index ?? state.routes.length - 1
  return state.routes
    .map(({ name, key, state: nested }, index) =>
      [
        name,
        index === focused && '*',
        key && `#${key.slice(-6)}`,
        depth > 1 && nested && `[${routeSummary(nested, depth - 1)}]`,
      ]
        .filter(Boolean)
        .join(''),
    )
    .join(' ')
}
