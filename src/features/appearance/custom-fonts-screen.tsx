import { useRef, useState } from 'react'
import { View } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import type { CustomFont } from '#app/core/preferences/default-preferences.ts'
import { arrivalProblem } from '#app/features/import/inbox.ts'
import { diskFailureMessage } from '#app/features/import/refusals.ts'
import { useSettings } from '#app/features/settings/use-settings.ts'
import { showAlert, showConfirmation } from '#app/platform/display/dialogs.ts'
import { isFontRegistered } from '#app/platform/display/fonts.ts'
import { pickDocument, type PickedDocument } from '#app/platform/storage/document-picker.ts'
import { Accordion, AccordionContent, AccordionItem, AccordionTrigger } from '#app/ui/controls/accordion.tsx'
import { Button } from '#app/ui/controls/button.tsx'
import { DialogActions } from '#app/ui/controls/form-actions.tsx'
import { Input } from '#app/ui/controls/text-input.tsx'
import { Icon } from '#app/ui/icons/icon.tsx'
import { SectionHeader } from '#app/ui/lists/list-section.tsx'
import { BottomSheet } from '#app/ui/sheets/bottom-sheet.tsx'
import { SheetFrame } from '#app/ui/sheets/sheet-frames.tsx'
import type { SheetHandle } from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { customFontOf, deleteFontFile, installFont, isFontTaken, removeCustomFont } from './custom-fonts.ts'
import {
  CustomizationCard,
  CustomizationEmptyCard,
  CustomizationLoadingScreen,
  CustomizationModalScreen,
  SwipeToDelete,
} from './customization-shell.tsx'

const TITLE = 'Custom fonts'
const FONT_TYPES = [
  'application/x-font-ttf',
  'font/ttf',
  'application/x-font-otf',
  'font/otf',
  '.ttf',
  '.otf',
]

export function CustomFontListScreen() {
  const { preferences, latest, isLoading, update } = useSettings()
  if (isLoading) return <CustomizationLoadingScreen title={TITLE} message="Loading custom fonts..." />

  async function deleteFont(font: CustomFont) {
    if (
      !(await showConfirmation(
        'Delete font?',
        `"${font.name}" will be removed from custom fonts.`,
        'Delete',
        { destructive: true },
      ))
    )
      return
    const { customFonts, typography } = removeCustomFont(latest(), font.name)
    if (typography) void update({ name: 'typography', value: typography })
    const { error } = await update({ name: 'customFonts', value: customFonts })
    if (!error)
      await deleteFontFile(font).catch((failure: unknown) =>
        logger.warn('A font file could not be deleted', failure),
      )
  }
  return (
    <CustomizationModalScreen title={TITLE}>
      <FontLoader />
      {preferences.customFonts.length ? (
        <CustomizationCard>
          {preferences.customFonts.map((font) => (
            <CustomFontListItem key={font.filename} font={font} onDelete={() => void deleteFont(font)} />
          ))}
        </CustomizationCard>
      ) : (
        <CustomizationEmptyCard message="No custom fonts installed yet." />
      )}
    </CustomizationModalScreen>
  )
}

function FontLoader() {
  const { preferences, latest, update } = useSettings()
  const [file, setFile] = useState<PickedDocument | null>(null)
  const [name, setName] = useState('')
  const sheet = useRef<SheetHandle>(null)
  // A font that came with the settings of another computer lacks its file here, and takes this one
  const lacking = preferences.customFonts.find((font) => font.name === name && !isFontRegistered(name))
  const font = lacking ?? (file && name ? customFontOf(name, file) : null)
  const taken = !lacking && font !== null && isFontTaken(preferences.customFonts, font)
  const saveDisabled = !font || taken
  const close = () => void sheet.current?.dismiss()
  function reportFailure(error: unknown, reason: string): void {
    logger.warn('Failed to add custom font', error)
    void showAlert("Couldn't add the font", reason)
  }

  async function pick() {
    const picked = await pickDocument(FONT_TYPES).catch((error: unknown) =>
      reportFailure(error, arrivalProblem(error)),
    )
    if (!picked) return
    setFile(picked)
    sheet.current?.present()
  }
  async function save() {
    if (!file || saveDisabled) return
    // A second press while the sheet closes must not add the font twice
    setName('')
    await sheet.current?.dismiss()
    try {
      await installFont(font, file.uri)
      if (!lacking) await update({ name: 'customFonts', value: [...latest().customFonts, font] }).unwrap()
    } catch (error) {
      reportFailure(
        error,
        diskFailureMessage(error) ??
          `"${file.name}" could not be loaded. Choose a TrueType (.ttf) or OpenType (.otf) font file.`,
      )
    }
  }
  function reset() {
    setFile(null)
    setName('')
  }

  return (
    <View>
      <Button variant="ghost" accessibilityLabel="Add custom font" onPress={() => void pick()}>
        <Icon name="plus" size={16} />
        <Text>Custom font</Text>
      </Button>
      <BottomSheet label="Adding new font" ref={sheet} detents={['auto']} onDidDismiss={reset}>
        <SheetFrame className="gap-3">
          <Text role="heading" variant="h2">
            Adding new font
          </Text>
          <Text variant="muted" className="font-semibold">
            {file?.name}
          </Text>
          <SectionHeader>Font name</SectionHeader>
          <Input
            accessibilityLabel="Font name"
            value={name}
            onChangeText={setName}
            onSubmitEditing={() => void save()}
          />
          {taken && (
            <Text role="alert" variant="muted" className="text-sm">
              A font with this name already exists.
            </Text>
          )}
          <DialogActions
            apart
            cancelLook="secondary"
            confirmLabel="Save"
            confirmDisabled={saveDisabled}
            onConfirm={() => void save()}
            onCancel={close}
          />
        </SheetFrame>
      </BottomSheet>
    </View>
  )
}

function CustomFontListItem({ font: { name }, onDelete }: { font: CustomFont; onDelete: () => void }) {
  // Quoted, because a bare name such as "Serif 4" is invalid in CSS
  const inFont = { fontFamily: JSON.stringify(name) }
  return (
    <SwipeToDelete onDelete={onDelete}>
      <Accordion>
        <AccordionItem value={name} className="border-b-0 px-4 py-1">
          <AccordionTrigger>
            <Text selectable={false} className="text-lg" style={inFont}>
              {name}
            </Text>
          </AccordionTrigger>
          <AccordionContent className="items-start gap-1 pb-2">
            <Text style={inFont}>The quick brown fox jumps over the lazy dog.</Text>
            <Button
              variant="ghost"
              size="sm"
              className="-ms-3"
              accessibilityLabel={`Delete ${name}`}
              accessibilityHint="Removes this custom font"
              onPress={onDelete}
            >
              <Text className="text-destructive">Delete</Text>
            </Button>
          </AccordionContent>
        </AccordionItem>
      </Accordion>
    </SwipeToDelete>
  )
}
