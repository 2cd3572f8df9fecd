import { formatBytes } from '#app/features/library/format-texts.ts'
import type { ImportReview } from '#app/services/bookorbit/requests/fulfilment.ts'
import { dotted } from '#app/services/bookorbit/requests/texts.ts'
import { FormPrimaryButton } from '#app/ui/controls/form-actions.tsx'
import { ListSection } from '#app/ui/lists/list-section.tsx'
import { TextRow } from './rows.tsx'

const REVIEW_FIELD_TITLES = new Map(
  Object.entries({ title: 'Title', authors: 'Author', isbn13: 'ISBN', year: 'Year' }),
)
const VERDICT_SYMBOLS = new Map(
  Object.entries({ match: 'checkmark.circle.fill', mismatch: 'xmark.circle.fill' }),
)
const REASON_TEXTS = new Map(
  Object.entries({
    isbn_match: 'The ISBN matches.',
    above_threshold: 'It looks like the right book.',
    below_threshold: "It doesn't look enough like the book that was asked for.",
    author_mismatch: "The author doesn't match.",
    no_title: 'The download has no title to check.',
    edition_mismatch: 'It may be a different edition.',
  }),
)
const percent = (fraction: number | null) => `${Math.round((fraction ?? 0) * 100)}%`

/** Shows a download that the server holds back until somebody reviews it. */
export function ReviewSection({
  review,
  isBusy,
  onFile,
  onDiscard,
}: {
  review: ImportReview
  isBusy: boolean
  onFile: () => void
  onDiscard: () => void
}) {
  const { score, threshold, edition } = review
  return (
    <>
      <ListSection
        header="Check the Download"
        footer={
          review.heldOnRequest
            ? 'Held because it was asked to wait for a check.'
            : REASON_TEXTS.get(review.reason ?? '')
        }
      >
        {score !== null && (
          <TextRow title="Match" subtitle={`${percent(score)}, needs ${percent(threshold)}`} />
        )}
        {review.rows.map(({ field, requested, imported, verdict }) => (
          <TextRow
            key={field}
            icon={VERDICT_SYMBOLS.get(verdict) ?? 'questionmark.circle'}
            title={REVIEW_FIELD_TITLES.get(field) ?? field}
            subtitle={`Asked: ${requested ?? 'unknown'}\nGot: ${imported ?? 'unknown'}`}
          />
        ))}
        {edition && (
          <TextRow
            title="Edition"
            subtitle={dotted(
              edition.publisher,
              edition.publishedDate,
              edition.language,
              edition.pageCount && `${edition.pageCount} pages`,
              edition.narrators.length && `Read by ${edition.narrators.join(', ')}`,
            )}
          />
        )}
        {review.files.map(({ name, format, sizeBytes }) => (
          <TextRow
            key={`${name} ${sizeBytes}`}
            title={name}
            subtitle={dotted(format?.toUpperCase(), formatBytes(sizeBytes))}
          />
        ))}
      </ListSection>
      {review.canFile ? (
        <FormPrimaryButton title="File It" disabled={isBusy} onPress={onFile} />
      ) : (
        <ListSection footer="BookOrbit can't file this download as it is.">
          <TextRow title="Can't file it" />
        </ListSection>
      )}
      <ListSection>
        <TextRow title="Discard Download" destructive chevron={false} onPress={onDiscard} />
      </ListSection>
    </>
  )
}
