import { royalRoadSite } from '#app/core/build-flags.ts'

const ROYAL_ROAD_DOMAIN = 'royalroad.com'
export const EXAMPLE_STORY_LINK = `${ROYAL_ROAD_DOMAIN}/fiction/35372/…`
export const fictionUrl = (fictionId: string): string => `${royalRoadSite()}/fiction/${fictionId}`
export const feedUrl = (fictionId: string): string => `${royalRoadSite()}/fiction/syndication/${fictionId}`

/** The message when the pasted text contains no story. */
export const notAStoryLink = `That isn't a Royal Road story link. Copy the link from the story's page, like ${EXAMPLE_STORY_LINK}`

const validId = (digits: string) => /^0*([1-9]\d{0,11})$/.exec(digits)?.[1] ?? null

/** Finds the id in a link, even one in brackets, with a full stop or without its beginning. */
function fictionIdFromLink(text: string): string | null {
  const link = text.replace(/^[(<"'[]+/, '').replace(/(?<![).,;:!?'"\]>])[).,;:!?'"\]>]+$/, '')
  const url = URL.parse(/^[a-z][a-z\d+.-]*:/i.test(link) ? link : `https://${link}`)
  if (!url || !/^https?:$/.test(url.protocol) || !`.${url.hostname}`.endsWith(`.${ROYAL_ROAD_DOMAIN}`))
    return null
  return validId(/^\/fiction\/(?:syndication\/)?(\d+)(?:\/|$)/.exec(url.pathname)?.[1] ?? '')
}

/** Returns the story's id from a number, a link, or a sentence with a link. */
export function parseFictionId(pasted: string): string | null {
  const text = pasted.trim()
  if (/^\d+$/.test(text)) return validId(text)
  const words = text.split(/\s+/)
  const links =
    words.length > 1 ? words.filter((word) => word.toLowerCase().includes(ROYAL_ROAD_DOMAIN)) : words
  for (const link of links) {
    const id = fictionIdFromLink(link)
    if (id) return id
  }
  return null
}
