export type LicensedPackage = {
  name: string
  version?: string
  license: string
  homepage?: string
  licenseText?: string
}

/** The packages that the app is made of, as tools/licenses.ts listed them for this build. */
export async function readLicenses(): Promise<LicensedPackage[]> {
  const response = await fetch('/licenses.json')
  const { packages } = (await response.json()) as { packages: LicensedPackage[] }
  return packages
}
