/** For an answer that isn't JSON, such as the page of a proxy. The parser's own message would mean nothing to the user. */
export const UNREADABLE_ANSWER =
  "The server's answer could not be read. Check its address, and whether a proxy in front of it asks for a sign-in."

/** Parses the body of a server's answer. Throws a `SyntaxError` with a message for the user. */
export function parseAnswer(text: string) {
  try {
    return JSON.parse(text)
  } catch (cause) {
    throw new SyntaxError(UNREADABLE_ANSWER, { cause })
  }
}
