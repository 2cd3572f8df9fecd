type PhotoPicker = {
  /** One image at full quality. Null when the user cancels. */
  pickImage: () => Promise<{ uri: string; name: string | null; mimeType: string | null } | null>
}

/** A browser has no photo library apart from its file picker. */
export const photoPicker = null as PhotoPicker | null
