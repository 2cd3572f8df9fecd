/** Parses one JSON value per line. Skips empty and incomplete lines: a crash or a full disk can cut one off. */
export const parseJsonLines = (text: string): unknown[] =>
  text.split('\n').flatMap((line): unknown[] => {
    try {
      return [JSON.parse(line)]
    } catch {
      return []
    }
  })
