export type TroubleReason = keyof typeof messages
export type PlaybackTrouble = {
  reason: TroubleReason
  message: string
  /** Whether the player tries again, from the same second. */
  retrying: boolean
  bookUuid: string
  relativeUri: string
  /** Seconds within that track. */
  position: number
}

const messages = {
  missing: 'The audio file is missing. Skip on, or get it again.',
  refused: 'The server wants you to sign in again.',
  unreachable: 'The connection to the server was lost.',
  growing: 'The next chapter is still being recorded.',
  slow: 'The audio is slow to arrive. It goes on by itself.',
  fixed: 'This server sends the audio from its start only. Download it to go on from your place.',
  unplayable: 'This browser can’t play the audio file. It may be damaged: download it again.',
  damaged: 'The audio file is damaged or incomplete here. Skip on, or download it again.',
  notAllowed: 'The browser starts no sound before you click or press a key. Press play again.',
}

export const messageOf = (reason: TroubleReason, retrying: boolean): string =>
  reason === 'unreachable'
    ? `${messages.unreachable} ${retrying ? 'It goes on by itself.' : 'Press play to try again.'}`
    : messages[reason]

/** The error codes of audio elements. */
const [brokeOff, notSupported] = [2, 4]
/**
 * The reason, from the HTTP status of another request for the file (if there was an answer) and the error code of the
 * audio element.
 */
export function reasonOf(status: number | undefined, error: number | undefined): TroubleReason {
  if (status === 404 || status === 410) return 'missing'
  if (status === 401 || status === 403) return 'refused'
  // The file is empty
  if (status === 416) return 'unplayable'
  if (!status || status >= 400 || error === brokeOff) return 'unreachable'
  return error === notSupported ? 'unplayable' : 'damaged'
}

const retryDelaysMs = [300, 1000, 2000, 4000, 8000, 15_000, 15_000, 15_000, 15_000, 15_000, 15_000, 15_000]

/**
 * Returns how long to wait before the next attempt, or null to give up. After two minutes without a connection, nobody
 * expects playback to continue. A file that seems damaged gets one more attempt, because a server's first answer may be
 * wrong.
 */
export function retryDelay(reason: TroubleReason, failures: number): number | null {
  if (reason === 'unreachable') return retryDelaysMs[failures] ?? null
  const mayBeWrong = reason === 'damaged' || reason === 'unplayable'
  return mayBeWrong && failures === 0 ? retryDelaysMs[0]! : null
}

/** Files that state their length, even if a part of them is missing. For others the length is a guess. */
const knowsItsLength = /\.(m4a|m4b|mp4)(\?|#|$)|^file:.*\.mp3$/i

/** Whether a file ended well before the length that it declares. */
export const isCutOff = (uri: string, declared: number, end: number): boolean =>
  knowsItsLength.test(uri) && end < declared - Math.max(5, declared * 0.01)
