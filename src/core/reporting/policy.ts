import { BETA_DIAGNOSTICS_ENABLED } from '#app/core/build-flags.ts'

/** Which personal data reports may carry: none, except in beta builds. */
export type DiagnosticsPolicy = {
  sendPersonalData: boolean
  identifyUser: boolean
  libraryScaleTags: boolean
}

const resolveDiagnosticsPolicy = (beta: boolean): DiagnosticsPolicy => ({
  sendPersonalData: beta,
  identifyUser: beta,
  libraryScaleTags: beta,
})
export const diagnostics = resolveDiagnosticsPolicy(BETA_DIAGNOSTICS_ENABLED)

export const diagnosticsPosture = (policy = diagnostics): string =>
  policy.sendPersonalData ? 'beta' : 'minimal'
export const describeDiagnosticsPolicy = (): string => `diagnostics ${diagnosticsPosture(diagnostics)}`
