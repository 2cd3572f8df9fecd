import { PortalHost as Host, PortalProvider } from '@gorhom/portal'
import { createContext, useState, type ReactNode } from 'react'
import { randomUUID } from '#app/platform/random.ts'

/** The host that a portal's content goes to: `<Portal hostName={use(PortalContext)}>`. Null outside of one. */
export const PortalContext = createContext<string | null>(null)

/** Whatever is below may draw things above all of it. */
export function PortalHost({ children }: { children: ReactNode }) {
  const [name] = useState(randomUUID)
  return (
    <PortalProvider shouldAddRootHost={false}>
      <PortalContext value={name}>
        {children}
        <Host name={name} />
      </PortalContext>
    </PortalProvider>
  )
}
