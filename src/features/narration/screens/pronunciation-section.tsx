import {
  makeSwap,
  removeSwap,
  sortSwaps,
  type SoundsLikeSwap,
  upsertSwap,
} from '#app/features/narration/text-cleanup.ts'
import { showActionSheet, showTextPrompt } from '#app/platform/display/dialogs.ts'
import { ListRow } from '#app/ui/lists/list-row.tsx'
import { CardSection } from './card-section.tsx'

/** Returns null when the user cancels or types something invalid. */
async function askForSwap(entry?: SoundsLikeSwap): Promise<SoundsLikeSwap | null> {
  const typed = await showTextPrompt({
    title: entry ? 'Edit Word' : 'Add a Word',
    message: 'The word or name as it’s written in your books.',
    value: entry?.word,
    confirm: 'Next',
  })
  const word = typed?.trim()
  if (!word) return null
  const sayAs = await showTextPrompt({
    title: 'Sounds Like',
    message: `How should “${word}” sound? Spell it the way it’s said, such as “per-sef-oh-nee” for Persephone.`,
    value: entry?.sayAs,
    confirm: 'Save',
  })
  return makeSwap(word, sayAs ?? '')
}

export function PronunciationSection({
  swaps,
  onChange,
  onPlay,
}: {
  swaps: SoundsLikeSwap[]
  onChange: (change: (latest: SoundsLikeSwap[]) => SoundsLikeSwap[]) => void
  /** Undefined when the voice can't be played. */
  onPlay?: (text: string) => void
}) {
  async function edit(entry?: SoundsLikeSwap) {
    const swap = await askForSwap(entry)
    if (swap) onChange((latest) => upsertSwap(entry ? removeSwap(latest, entry.word) : latest, swap))
  }
  async function openMenu(entry: SoundsLikeSwap) {
    const answer = await showActionSheet(`${entry.word} sounds like ${entry.sayAs}`, [
      ...(onPlay ? [{ text: 'Play' as const }] : []),
      { text: 'Edit' },
      { text: 'Delete', style: 'destructive' },
      { text: 'Cancel', style: 'cancel' },
    ])
    if (answer === 'Play') onPlay?.(entry.sayAs)
    if (answer === 'Edit') await edit(entry)
    if (answer === 'Delete') onChange((latest) => removeSwap(latest, entry.word))
  }
  return (
    <CardSection
      label="Pronunciation"
      note="Every voice says your words the way you spell them here. Chapters narrated before a change keep the old sound until you narrate them again."
    >
      {/* Those of another device were added at the end */}
      {sortSwaps(swaps).map((entry) => (
        <ListRow
          key={entry.word}
          title={entry.word}
          subtitle={`Sounds like “${entry.sayAs}”`}
          allowMultilineSubtitle
          onPress={() => void openMenu(entry)}
        />
      ))}
      <ListRow
        title="Add a Word"
        subtitle="Teach the voice a name or word it says wrong"
        allowMultilineSubtitle
        onPress={() => void edit()}
      />
    </CardSection>
  )
}
