import type { Ref } from 'react'
import { Image } from 'react-native'
import { SheetScrollView } from '#app/ui/sheets/sheet-frames.tsx'
import { TrueSheet, type TrueSheetHandle, useSheetSurfaceProps } from '#app/ui/sheets/true-sheet.tsx'
import { Text } from '#app/ui/text/text.tsx'
import { footnoteHtmlToText } from './footnote-text.ts'

export function FootnoteSheet({
  ref,
  html,
  pictures = [],
}: {
  ref: Ref<TrueSheetHandle>
  html: string | null
  pictures?: readonly string[]
}) {
  const surface = useSheetSurfaceProps()
  return (
    <TrueSheet ref={ref} label="Footnote" detents={['auto']} grabber {...surface}>
      <SheetScrollView contentBottomPadding={32}>
        {pictures.map((uri) => (
          <Image key={uri} source={{ uri }} resizeMode="contain" className="my-2 h-72 w-full" />
        ))}
        <Text selectable className="pt-2 leading-relaxed">
          {footnoteHtmlToText(html ?? '')}
        </Text>
      </SheetScrollView>
    </TrueSheet>
  )
}
