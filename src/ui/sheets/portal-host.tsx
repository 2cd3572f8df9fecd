import { PortalHost as Host, PortalProvider } from '@gorhom/portal'
import { createContext, useState, type ReactNode } from 'react'
import { randomUUID } from '#app/platform/random.ts'

/** The host for a portal's content: `<Portal hostName={use(PortalContext)}>`. Null without a host. */
export const PortalContext = createContext<string | null>(null)

/** Components inside it can render content above all of it. */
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
