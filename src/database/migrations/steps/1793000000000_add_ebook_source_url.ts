export { addSourceUrls as up } from './1792000000000_add_opds_index.ts'

/**
 * Does nothing, because the `down` of the step before already drops `source_url`.
 */
export const down = async () => {}
