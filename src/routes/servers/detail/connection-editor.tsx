import { type ReactNode, type Ref, useImperativeHandle, useRef, useState } from 'react'
import { View } from 'react-native'
import type { Server } from '#app/database/servers/servers.ts'
import { readSourceUrl } from '#app/database/servers/sources.ts'
import { signInAgain } from '#app/features/sources/add-server.ts'
import {
  type ServerConnectionView,
  useAddServerConnectionMutation,
  useCheckServerConnectionsHealthMutation,
  useDeleteServerConnectionMutation,
  useUpdateServerConnectionMutation,
} from '#app/features/sources/health/connection-endpoints.ts'
import { syncServerByProvider } from '#app/features/sources/sync-dispatch.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { alertFailure, showConfirmation } from '#app/platform/display/dialogs.ts'
import { Field } from '#app/routes/servers/form-fields.tsx'
import { useAppDispatch } from '#app/store/hooks.ts'
import { Button, type ButtonVariant } from '#app/ui/controls/button.tsx'
import { DialogActions } from '#app/ui/controls/form-actions.tsx'
import { SwipeDeleteRow } from '#app/ui/lists/swipe-delete.tsx'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import { SheetFrame } from '#app/ui/sheets/sheet-frames.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'

export const SmallButton = ({
  label,
  variant = 'outline',
  ...button
}: {
  label: string
  variant?: ButtonVariant
  disabled?: boolean
  onPress: () => void
}) => (
  <Button size="sm" variant={variant} {...button}>
    <Text>{label}</Text>
  </Button>
)

export const InsecureLabel = () => (
  <Text className="text-xs text-orange-700 dark:text-orange-400">Insecure</Text>
)

/** Returns a function that switches on an address that another device uses. */
export function useOfferedConnection({ uuid: serverUuid, provider, enabled }: Server) {
  const [update] = useUpdateServerConnectionMutation()
  const [checkHealth] = useCheckServerConnectionsHealthMutation()
  const dispatch = useAppDispatch()
  return async ({ uuid: connectionUuid }: ServerConnectionView) => {
    await update({ serverUuid, connectionUuid, enabled: true }).unwrap()
    await checkHealth({ serverUuid, forceActive: true })
    if (enabled === 'true') await syncServerByProvider(dispatch, provider, serverUuid)
  }
}

/** Mounted again each time its sheet opens. If the address is refused, the sheet stays open and shows the reason. */
function ConnectionForm({
  server,
  editing,
  close,
}: {
  server: Server
  editing?: ServerConnectionView
  close: () => void
}) {
  const [label, setLabel] = useState(editing?.label ?? '')
  const [url, setUrl] = useState(editing?.url ?? '')
  const [healthUrl, setHealthUrl] = useState(editing?.healthCheckUrl ?? '')
  const [add, adding] = useAddServerConnectionMutation()
  const [update, updating] = useUpdateServerConnectionMutation()
  const dispatch = useAppDispatch()
  const [checkHealth] = useCheckServerConnectionsHealthMutation()
  const { error, isLoading } = editing ? updating : adding
  const confirmLabel = editing ? 'Save' : 'Add'
  const disabled = !url.trim() || isLoading

  async function save() {
    if (disabled) return
    const serverUuid = server.uuid
    const address = {
      serverUuid,
      url: url.trim(),
      label: label.trim() || null,
      healthCheckUrl: healthUrl.trim() || null,
    }
    const result = await (editing ? update({ ...address, connectionUuid: editing.uuid }) : add(address))
    if (result.error) return
    close()
    const { login } = readSourceUrl(url)
    if (login) await signInAgain(server, login, dispatch)
    if (editing?.isActive === 'false') return
    await checkHealth({ serverUuid, forceActive: !editing && server.provider === 'storyteller_manual' })
    // The server may have moved since its last sync
    if (server.enabled === 'true') await syncServerByProvider(dispatch, server.provider, serverUuid)
  }
  const confirm = () => void save()

  return (
    <SheetFrame className="gap-4">
      <Text role="heading" variant="large">
        {editing ? 'Edit Connection' : 'Add Connection'}
      </Text>
      <Field
        label="Name"
        placeholder="e.g. Home LAN, VPN, Tailscale"
        autoCapitalize="words"
        value={label}
        onChangeText={setLabel}
      />
      <Field
        label="URL"
        placeholder="https://..."
        inputMode="url"
        value={url}
        onChangeText={setUrl}
        onSubmitEditing={confirm}
      />
      <Field
        label="Health endpoint (optional)"
        placeholder="Custom health check URL"
        inputMode="url"
        value={healthUrl}
        onChangeText={setHealthUrl}
      />
      {error && (
        <Text role="alert" className="text-destructive text-sm">
          {syncErrorMessage(error)}
        </Text>
      )}
      <DialogActions
        confirmLabel={confirmLabel}
        confirmDisabled={disabled}
        onConfirm={confirm}
        onCancel={close}
        cancelLook="secondary"
      />
    </SheetFrame>
  )
}

export type ConnectionEditor = {
  presentEdit: (connection: ServerConnectionView) => void
  presentAdd: () => void
}

export function EditConnectionSheet({ server, ref }: { server: Server; ref: Ref<ConnectionEditor> }) {
  const sheet = useRef<SheetHandle>(null)
  const [opened, setOpened] = useState<{ count: number; editing?: ServerConnectionView }>({ count: 0 })
  function present(editing?: ServerConnectionView) {
    setOpened({ count: opened.count + 1, editing })
    sheet.current?.present()
  }
  useImperativeHandle(ref, () => ({ presentEdit: present, presentAdd: () => present() }))
  return (
    <BottomSheet label={opened.editing ? 'Edit Connection' : 'Add Connection'} ref={sheet} detents={['auto']}>
      <ConnectionForm
        key={opened.count}
        server={server}
        editing={opened.editing}
        close={() => void sheet.current?.dismiss()}
      />
    </BottomSheet>
  )
}

/** Shows a remove button when it is swiped. A server's only address can't be removed. */
export function RemovableConnection({
  connection,
  isOnlyOne,
  consequence,
  children,
}: {
  connection: ServerConnectionView
  isOnlyOne: boolean
  /** The end of the question. */
  consequence: string
  /** Called with a button for the same action, which mouse and keyboard can reach. */
  children: (removeButton: ReactNode) => ReactNode
}) {
  const [deleteConnection] = useDeleteServerConnectionMutation()
  const { serverUuid, uuid, label, url } = connection
  async function confirmAndRemove() {
    if (
      await showConfirmation('Remove connection', `Remove ${label || url}? ${consequence}`, 'Remove', {
        destructive: true,
      })
    )
      await deleteConnection({ serverUuid, connectionUuid: uuid }).unwrap()
  }
  const remove = () => void confirmAndRemove().catch(alertFailure("Couldn't remove this connection"))
  if (isOnlyOne) return children(null)
  return (
    <SwipeDeleteRow what="connection" onDelete={remove}>
      <View>{children(<SmallButton label="Remove" variant="ghost" onPress={remove} />)}</View>
    </SwipeDeleteRow>
  )
}
