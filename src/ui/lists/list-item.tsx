import { useLayoutEffect, useRef } from 'react'
import { Platform, View, type HostInstance, type ViewProps } from 'react-native'

/**
 * An item of a long list, which is called `list`. Headers and messages stand within the list's box too, where a list may
 * hold nothing but items. So the box around the items alone becomes the list: it is the one that is placed by itself.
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
