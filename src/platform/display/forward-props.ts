/**
 * Replaces react-native-web's `modules/pick` (see metro.config.cjs), which chooses the props of a View, Text or
 * TextInput that reach the page. The original drops `accessibilityHint`, so that screen readers never get a hint.
 */
export default function forwardProps(props: Record<string, unknown>, allowed: Record<string, boolean>) {
  const forwarded: Record<string, unknown> = {}
  for (const name in props) if (allowed[name] === true) forwarded[name] = props[name]
  if (props['accessibilityHint']) forwarded['aria-description'] = props['accessibilityHint']
  return forwarded
}
