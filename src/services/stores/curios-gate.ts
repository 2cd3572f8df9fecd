import { IS_QA_BUILD } from '#app/core/build-flags.ts'

/** Test builds from an app store's sandbox may offer Curios too, but this platform has no store environment. */
export const curiosOffered = (): boolean => IS_QA_BUILD || process.env.NODE_ENV === 'development'
