/* The chapters of a followed story are loaded one by one. Until then, a notice stands in place of each text. */

export const UNLOADED_NOTICE = {
  followed:
    "This chapter hasn't loaded yet. Go back to the story in Lectern and tap it, or keep reading: the next chapters load as you read.",
  unfollowed:
    "This chapter hadn't loaded when you unfollowed the story. Follow it again in Lectern to read on here.",
}

export const isUnloadedChapter = (markup: string): boolean =>
  Object.values(UNLOADED_NOTICE).some((notice) => markup.includes(`</h1>\n<p>${notice}</p>`))

/** Drops the link to its web page with which a serial's chapter ends. */
export const withoutPageLink = (markup: string): string =>
  markup.replace(/<p class="(?:lectern-source|patreon-link)">.*?<\/p>/s, '')
