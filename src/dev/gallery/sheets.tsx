import { useRef, useState } from 'react'
import { View } from 'react-native'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { Button } from '#app/ui/controls/button.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { EllipsisMenu } from '#app/ui/menus/ellipsis-menu.tsx'
import type { MenuConfig } from '#app/ui/menus/menu-config.ts'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import { SheetBody, SheetFrame, SheetScrollView } from '#app/ui/sheets/sheet-frames.tsx'
import {
  TrueSheet,
  useSheetSurfaceProps,
  type SheetHandle,
  type TrueSheetHandle,
} from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { Specimen, SpecimenPage } from './specimen.tsx'

const more: MenuConfig = {
  menuTitle: '',
  menuItems: [
    { actionKey: 'ask', actionTitle: 'Ask over the sheet' },
    { actionKey: 'leave', actionTitle: 'Ask while the sheet closes' },
  ],
}

export function Sheets() {
  const fitted = useRef<SheetHandle>(null)
  const resizable = useRef<TrueSheetHandle>(null)
  const surface = useSheetSurfaceProps()
  const [closed, setClosed] = useState(0)
  const [taps, setTaps] = useState(0)
  const leave = async (action: string) => {
    const question = showAlert('Delete “Summer”?', undefined, [
      { text: 'Cancel', style: 'cancel' },
      { text: 'Delete', style: 'destructive' },
    ])
    if (action === 'leave' || (await question) === 'Delete') void fitted.current?.dismiss()
  }
  return (
    <SpecimenPage>
      <Specimen name={`closed ${closed} times; page tapped ${taps} times`}>
        <Button onPress={() => fitted.current?.present()}>
          <Text>As tall as its content</Text>
        </Button>
        <Button variant="secondary" onPress={() => resizable.current?.present()}>
          <Text>Resizable</Text>
        </Button>
        <Button variant="outline" onPress={() => setTaps(taps + 1)}>
          <Text>Tap the page</Text>
        </Button>
      </Specimen>
      <BottomSheet label="Fitted" ref={fitted} detents={['auto']} onDidDismiss={() => setClosed(closed + 1)}>
        <SheetFrame>
          <View className="flex-row items-center justify-between">
            <Text variant="h4" accessibilityRole="header">
              Summer
            </Text>
            <EllipsisMenu
              accessibilityLabel="More"
              menuConfig={more}
              onPress={(action) => void leave(action)}
            />
          </View>
          <SheetBody className="gap-4">
            <Input accessibilityLabel="Name" placeholder="Name" />
            <Button onPress={() => void fitted.current?.dismiss()}>
              <Text>Save</Text>
            </Button>
          </SheetBody>
        </SheetFrame>
      </BottomSheet>
      <TrueSheet
        ref={resizable}
        detents={[0.22, 0.6, 1]}
        initialDetentIndex={2}
        dimmedDetentIndex={1}
        grabber
        scrollable
        {...surface}
        onDidDismiss={() => setClosed(closed + 1)}
        header={
          <View className="flex-row items-center justify-between px-6 py-2">
            <Text variant="h4">Search</Text>
            <Button variant="ghost" onPress={() => resizable.current?.resize(0)}>
              <Text>See the page</Text>
            </Button>
          </View>
        }
      >
        <SheetScrollView>
          <ListSection header="Results" tone="inset">
            {Array.from({ length: 30 }, (_, index) => (
              <ListRow
                key={index}
                title={`Result ${index + 1}`}
                onPress={() => resizable.current?.resize(0)}
              />
            ))}
          </ListSection>
        </SheetScrollView>
      </TrueSheet>
    </SpecimenPage>
  )
}
