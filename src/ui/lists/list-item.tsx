import { useLayoutEffect, useRef } from 'react'
import { Platform, View, type HostInstance, type ViewProps } from 'react-native'

/**
 * An item of a long list with the label `list`, for screen readers. The list's own element also contains headers and
 * messages, which a list may not. So the element that contains only the items, the one with a relative position, gets
 * the role of the list.
 */
export function ListItem({ list, ...props }: ViewProps & { list?: string }) {
  const self = useRef<HostInstance>(null)
  useLayoutEffect(() => {
    if (Platform.OS !== 'web') return
    const box = (self.current as unknown as HTMLElement).closest('[style*="position: relative"]')
    box?.setAttribute('role', 'list')
    if (list) box?.setAttribute('aria-label', list)
  }, [list])
  return <View ref={self} role="listitem" {...props} />
}
