import { alertFailure, showTextPrompt } from '#app/platform/display/dialogs.ts'
import {
  type CoverFormat,
  coverFromUrl,
  downloadCover,
  pickCoverFromPhotos,
  pickCoverImage,
  type PickedCover,
} from './covers.ts'
import type { Edit, UpdateEdit } from './edit-state.ts'

/** What the edit form's rows for covers can do. A chosen cover is stored with the other changes. */
export function coverActions({ coverOffer }: Edit, update: UpdateEdit) {
  async function setCover(format: CoverFormat, picking: Promise<PickedCover | null>, failureTitle: string) {
    const cover = await picking.catch(alertFailure(failureTitle))
    if (cover) update((current) => ({ pendingCovers: { ...current.pendingCovers, [format]: cover } }))
  }
  return {
    chooseCover: (format: CoverFormat) => setCover(format, pickCoverImage(), 'Could not open the picture'),
    chooseCoverFromPhotos: (format: CoverFormat) =>
      setCover(format, pickCoverFromPhotos(), 'Could not open the picture'),
    async chooseCoverFromUrl(format: CoverFormat) {
      const address = await showTextPrompt({
        title: format === 'audiobook' ? 'Audiobook Cover' : 'Ebook Cover',
        message: 'The web address of the picture.',
        keyboard: 'url',
        confirm: 'Use',
      })
      if (address !== null) await setCover(format, coverFromUrl(address), 'Could not use that picture')
    },
    hasFillCover: (format: CoverFormat) => !!coverOffer?.urls[format],
    async takeFillCover(format: CoverFormat) {
      const address = coverOffer?.urls[format]
      const origin = coverOffer?.source === 'Audnexus' ? 'audnexus' : 'hardcover'
      if (address) await setCover(format, downloadCover(address, origin), 'Could not fetch the cover')
    },
    clearCover: (format: CoverFormat) =>
      update((current) => ({ pendingCovers: { ...current.pendingCovers, [format]: undefined } })),
  }
}
