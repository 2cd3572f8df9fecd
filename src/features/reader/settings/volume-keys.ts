import { VOLUME_KEY_PAGING_ENABLED } from '#app/core/build-flags.ts'

/** In the simple view the row stays while the setting is on, so that it can be switched off. */
export const volumeKeySettingShown = (showAdvanced: boolean, settingOn: boolean) =>
  VOLUME_KEY_PAGING_ENABLED && (showAdvanced || settingOn)

export function volumeKeyViewProps(reader: {
  settingOn: boolean
  visible: boolean
  focused: boolean
  menusUp: boolean
  ownAudioPlaying: boolean
}) {
  const active = VOLUME_KEY_PAGING_ENABLED && reader.visible && reader.focused
  return {
    volumeKeyGesture: active,
    volumeKeyPaging: active && reader.settingOn && !reader.menusUp,
    volumeKeyOwnAudioPlaying: reader.ownAudioPlaying,
  }
}

export function volumeKeyToastMessage(
  settingOn: boolean,
  audio: { ownAudioPlaying: boolean; otherAudioPlaying: boolean },
): string {
  if (!settingOn) return 'Volume buttons control volume'
  return audio.ownAudioPlaying || audio.otherAudioPlaying
    ? 'Volume buttons turn pages once the audio stops'
    : 'Volume buttons now turn pages'
}
