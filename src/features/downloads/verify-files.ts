type FileChecks = {
  containerExists?: () => Promise<boolean> | boolean
  fileExists: (uri: string) => Promise<boolean> | boolean
  localUriFor: (href: string) => string
}
type Verdict = { intact: boolean; firstMissingHref: string | null; checked: number }

/** When the check itself fails, the file counts as present: the user must not lose a download over it. */
async function isPresent(check: () => Promise<boolean> | boolean): Promise<boolean> {
  try {
    return await check()
  } catch {
    return true
  }
}

/** Returns whether the files of a downloaded format are still on the device. */
export async function verifyDownloadedFiles(
  hrefs: readonly (string | null | undefined)[],
  { containerExists, fileExists, localUriFor }: FileChecks,
): Promise<Verdict> {
  if (containerExists && !(await isPresent(containerExists)))
    return { intact: false, firstMissingHref: null, checked: 1 }
  let checked = 0
  for (const href of hrefs) {
    if (!href) continue
    checked++
    if (!(await isPresent(() => fileExists(localUriFor(href)))))
      return { intact: false, firstMissingHref: href, checked }
  }
  return { intact: true, firstMissingHref: null, checked }
}
