import { uniqBy } from 'es-toolkit/array'
import { ExplainedError } from '#app/lib/errors/failure-code.ts'
import { numberOrNull } from '#app/lib/json/loose-json.ts'
import { deviceFetch } from '#app/platform/network.ts'
import { getToken, markSessionExpired, PATREON_CONFIG, sessionHeaders } from './session.ts'

const TIMEOUT_MS = 30_000
const PAGE_SIZE = 20
const MAX_PAGES = 50
const POST_FIELDS =
  'fields[post]=title,content,content_json_string,published_at,url,is_paid,min_cents_pledged_to_view,like_count,comment_count,current_user_can_view,image,teaser_text'
const MEMBERSHIPS_QUERY =
  'include=active_memberships.campaign&fields[campaign]=avatar_photo_image_urls,creation_name,is_nsfw,name,published_at,url,vanity&fields[member]=is_free_member,is_free_trial,access_expires_at,patron_status,grant_type,currently_entitled_amount_cents'

type Resource<Type, Attributes> = {
  type: Type
  id: string
  attributes: { [Name in keyof Attributes]?: Attributes[Name] | null }
  relationships?: { campaign?: { data?: { id: string } | null } }
}
type CampaignResource = Resource<
  'campaign',
  {
    name: string
    vanity: string
    url: string
    published_at: string
    avatar_photo_image_urls: { default?: string }
  }
>
type MemberResource = Resource<
  'member',
  {
    is_free_member: boolean
    is_free_trial: boolean
    patron_status: string
    currently_entitled_amount_cents: unknown
  }
>
type PostResource = Resource<
  'post',
  Record<'title' | 'content' | 'content_json_string' | 'published_at' | 'url' | 'teaser_text', string> &
    Record<'is_paid' | 'current_user_can_view', boolean>
>
type PostsPage = {
  data: PostResource[]
  links?: { next?: string }
  meta?: { pagination?: { total?: unknown } }
}

export type PatreonMembershipStatus = ReturnType<typeof resolveMembership>
export type PatreonCampaign = ReturnType<typeof toCampaign>
export type PatreonPost = ReturnType<typeof normalisePost>

/** Thrown when Patreon no longer accepts the session. Callers stop syncing until the next sign-in. */
export class PatreonAuthError extends ExplainedError {
  override name = 'PatreonAuthError'
  constructor() {
    super('signInNeeded', 'Patreon sign-in expired. Sign in again to keep syncing.')
  }
}

async function makeRequest<Body>(url: string, cancel?: AbortSignal): Promise<Body> {
  const cookie = await getToken()
  if (!cookie) throw Object.assign(new Error('Not authenticated with Patreon'), { status: 401 })
  // The addresses of further pages come from the answers, and the session must not be sent to another site
  if (URL.parse(url)?.origin !== URL.parse(PATREON_CONFIG.API_BASE_URL)?.origin)
    throw new Error('Patreon sent a link to another site')
  const timeout = new AbortController()
  const timer = setTimeout(() => timeout.abort(new Error('Patreon request timed out')), TIMEOUT_MS)
  const signal = cancel ? AbortSignal.any([cancel, timeout.signal]) : timeout.signal
  const response = await deviceFetch(url, { headers: sessionHeaders(cookie), signal }).finally(() =>
    clearTimeout(timer),
  )
  const { status, headers } = response
  if (status === 401 || status === 403 || headers.get('cf-mitigated') === 'challenge') {
    await markSessionExpired()
    throw new PatreonAuthError()
  }
  if (!response.ok) throw Object.assign(new Error(`Patreon API error: ${status}`), { status })
  return response.json()
}

const resolveMembership = ({ attributes }: MemberResource) => ({
  isFreeMember: attributes.is_free_member === true,
  isFreeTrial: attributes.is_free_trial === true,
  currentlyEntitledAmountCents: numberOrNull(attributes.currently_entitled_amount_cents),
  patronStatus: attributes.patron_status ?? null,
})

const toCampaign = ({ id, attributes }: CampaignResource, member: MemberResource) => ({
  id,
  name: attributes.name ?? '',
  creatorName: attributes.name || attributes.vanity || 'Unknown Creator',
  avatarUrl: attributes.avatar_photo_image_urls?.default ?? null,
  publishedAt: attributes.published_at ?? null,
  url: attributes.url ?? null,
  membershipStatus: resolveMembership(member),
})

const normalisePost = ({ id, attributes }: PostResource) => ({
  id,
  title: attributes.title ?? '',
  content: attributes.content ?? attributes.content_json_string ?? null,
  publishedAt: attributes.published_at ?? '',
  url: attributes.url ?? '',
  isPaid: attributes.is_paid === true,
  currentUserCanView: attributes.current_user_can_view === true,
  teaserText: attributes.teaser_text ?? null,
})

export async function getCampaigns(): Promise<PatreonCampaign[]> {
  const { included = [] } = await makeRequest<{ included?: (CampaignResource | MemberResource)[] }>(
    `${PATREON_CONFIG.API_BASE_URL}/current_user?${MEMBERSHIPS_QUERY}`,
  )
  const campaigns = included.filter((resource) => resource.type === 'campaign')
  return included
    .filter((resource) => resource.type === 'member')
    .flatMap((member) => {
      const campaign = campaigns.find(({ id }) => id === member.relationships?.campaign?.data?.id)
      return campaign ? toCampaign(campaign, member) : []
    })
}

const postsUrl = (campaignId: string, fields = POST_FIELDS) =>
  `${PATREON_CONFIG.API_BASE_URL}/posts?filter[campaign_id]=${encodeURIComponent(campaignId)}&filter[contains_exclusive_posts]=true&sort=-published_at&${fields}&page[count]=${PAGE_SIZE}`

/**
 * Returns a campaign's 1,000 newest posts, oldest first. Includes older ones only if they are in `knownIds` (oldest
 * first), so that a growing book doesn't lose its first chapters.
 */
export async function getPosts(
  campaignId: string,
  {
    onProgress,
    signal,
    knownIds = [],
  }: {
    onProgress?: (fetched: number, total: number | null) => void
    signal?: AbortSignal
    knownIds?: readonly string[]
  } = {},
): Promise<PatreonPost[]> {
  const posts: PatreonPost[] = []
  let next: string | undefined = postsUrl(campaignId)
  const lastPage = () =>
    MAX_PAGES + (posts.some(({ id }) => id === knownIds[0]) ? 0 : Math.ceil(knownIds.length / PAGE_SIZE))
  for (let pages = 0; next && pages < lastPage(); pages++) {
    const { data, links, meta }: PostsPage = await makeRequest(next, signal)
    posts.push(...data.map(normalisePost))
    next = links?.next
    onProgress?.(posts.length, numberOrNull(meta?.pagination?.total))
  }
  const known = new Set(knownIds)
  const count = Math.max(MAX_PAGES * PAGE_SIZE, posts.findLastIndex(({ id }) => known.has(id)) + 1)
  // A post that is published between two requests moves another onto the next page too
  return uniqBy(posts.slice(0, count), ({ id }) => id).toReversed()
}

/** Returns the newest posts, newest first, without their texts. */
export async function getLatestPosts(campaignId: string): Promise<PatreonPost[]> {
  const url = postsUrl(campaignId, 'fields[post]=current_user_can_view')
  return (await makeRequest<PostsPage>(url)).data.map(normalisePost)
}
