import { Linking } from 'react-native'
import { supportEmail } from '#app/core/build-flags.ts'

const FEATURE_REQUEST_SUBJECT = 'Lectern Voduro feature request'
const FEATURE_REQUEST_TEMPLATE = 'What would you like Lectern Voduro to do?\n\n\nHow would this help you?\n\n'

const featureRequestMailto = (): string =>
  `mailto:${supportEmail()}?subject=${encodeURIComponent(FEATURE_REQUEST_SUBJECT)}&body=${encodeURIComponent(FEATURE_REQUEST_TEMPLATE)}`

let opening = false

/** Opens the mail app. Rejects when there is none. A second tap before it opens does nothing. */
export async function requestFeature(): Promise<void> {
  if (opening) return
  opening = true
  try {
    await Linking.openURL(featureRequestMailto())
  } finally {
    opening = false
  }
}
