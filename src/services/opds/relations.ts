const ACQUISITION_REL = 'http://opds-spec.org/acquisition'
/** With the names that older catalogs use. */
export const IMAGE_RELS = ['http://opds-spec.org/image', 'http://opds-spec.org/cover']
export const THUMBNAIL_RELS = ['http://opds-spec.org/image/thumbnail', 'http://opds-spec.org/thumbnail']
/** All relations of sections begin so: "sort/new", "sort/popular", "featured" … */
export const SECTION_RELS = 'http://opds-spec.org/'
export const NEWEST_REL = 'http://opds-spec.org/sort/new'
export const CRAWLABLE_REL = 'http://opds-spec.org/crawlable'
export const REVOKE_REL = 'http://librarysimplified.org/terms/rel/revoke'

export type AcquisitionRel = 'acquisition' | 'open-access' | 'borrow' | 'buy' | 'sample' | 'subscribe'
/** The short name of each acquisition relation. */
export const ACQUISITION_RELS = new Map<string, AcquisitionRel>([
  [ACQUISITION_REL, 'acquisition'],
  ...(['open-access', 'borrow', 'buy', 'sample', 'subscribe'] as const).map(
    (name) => [`${ACQUISITION_REL}/${name}`, name] as const,
  ),
])
