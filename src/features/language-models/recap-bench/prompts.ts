export const RECAP_ANSWER_TOKENS = 350
export const RECAP_MERGE_TOKENS = 450

const SUMMARIZE_INSTRUCTIONS =
  'You summarize passages from a novel for a reader who has already read them and wants to be reminded what happened. Write in plain prose, past tense, third person, 3 to 6 sentences. Name the characters as the book does. Keep every important event, revelation and decision; drop description and dialogue. Never add anything that is not in the passage. If the passage holds no story (only a heading, a title, a number or a scene break), reply with nothing at all. Never comment on the writing.'
export const MERGE_INSTRUCTIONS =
  'You combine several summaries of consecutive parts of one chapter of a novel into one chapter summary for a reader who has read it. Plain prose, past tense, 4 to 8 sentences, in story order, no headings, no bullet points. Keep every important event, revelation and decision. Never add anything not in the summaries.'
export const STORY_SO_FAR_INSTRUCTIONS =
  'You combine chapter summaries of a novel into one "the story so far" recap for a reader who has read these chapters and is about to continue. Plain prose, past tense, two or three paragraphs, in story order, no headings, no bullet points. Keep the main characters, where they are, what they want, and the open threads. Never add anything not in the summaries.'

/** With fewer tokens, the prompt asks for fewer sentences, so that the answer isn't cut off. */
export const passageInstructions = (answerTokens: number): string =>
  answerTokens < RECAP_ANSWER_TOKENS
    ? SUMMARIZE_INSTRUCTIONS.replace('3 to 6 sentences', '2 to 4 sentences')
    : SUMMARIZE_INSTRUCTIONS

export const passagePrompt = (heading: string, index: number, count: number, passage: string): string =>
  `Passage ${index + 1} of ${count} from the chapter "${heading}":\n\n${passage}`

export const mergePrompt = (heading: string, summaries: readonly string[]): string =>
  `Chapter "${heading}":\n\n${summaries.map((summary, index) => `Part ${index + 1}: ${summary}`).join('\n\n')}`

export const storySoFarPrompt = (summaries: readonly string[]): string =>
  `Chapter summaries:\n\n${summaries.join('\n\n')}`
