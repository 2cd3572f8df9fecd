/**
 * Replaces react-native-web's `modules/pick` (see metro.config.cjs), which chooses the props of a View, Text or
 * TextInput that reach the page. The original drops `accessibilityHint`, so that screen readers never get a hint. Hints
 * name the gesture of a phone's screen reader, which means "press" everywhere else.
 */
export default function forwardProps(props: Record<string, unknown>, allowed: Record<string, boolean>) {
  const forwarded: Record<string, unknown> = {}
  for (const name in props) if (allowed[name] === true) forwarded[name] = props[name]
  const hint = props['accessibilityHint']
  if (typeof hint === 'string' && hint)
    forwarded['aria-description'] = hint.replace(/\b(d)ouble tap to\b/i, (_all, letter: string) =>
      letter === 'D' ? 'Press to' : 'press to',
    )
  return forwarded
}
