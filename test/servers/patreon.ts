import { json, type Reply, startTestServer, type TestRequest } from './base.ts'

type Post = { id: string; title: string; content: string; canView: boolean; publishedAt: string }
type Campaign = { name: string; cents: number; posts: Post[] }

const html = (body: string): Reply => ({
  headers: { 'content-type': 'text/html' },
  body: `<!doctype html>${body}`,
})

/** Starts a test server with Patreon's sign-in page and JSON API. A campaign's posts are stored oldest first. */
export async function startPatreon() {
  const campaigns = new Map<string, Campaign>()
  const account = { password: 'secret', session: 'session-1', id: '1', name: 'Rea Der' }
  let postCount = 0
  const signedIn = (answer: (request: TestRequest) => object) => (request: TestRequest) =>
    request.headers.cookie === `session_id=${account.session}`
      ? json(answer(request))
      : json({ errors: [] }, 401)

  const server = await startTestServer({
    'GET /': () => html('Patreon'),
    'GET /home': () => html('Home'),
    'GET /login': () => html('<form method="post"><input name="password"><button>Log in</button></form>'),
    'POST /login': ({ body }): Reply =>
      new URLSearchParams(body.toString()).get('password') === account.password
        ? {
            status: 302,
            headers: { location: '/home', 'set-cookie': `session_id=${account.session}; HttpOnly` },
          }
        : html('Wrong password'),
    'GET /api/current_user': signedIn(({ headers }) => ({
      data: { type: 'user', id: account.id, attributes: { full_name: account.name } },
      included: [...campaigns].flatMap(([id, { name, cents }]) => [
        { type: 'campaign', id, attributes: { name, url: `http://${headers.host}/c/${id}` } },
        {
          type: 'member',
          id: `member-${id}`,
          attributes: {
            is_free_member: !cents,
            patron_status: cents ? 'active_patron' : null,
            currently_entitled_amount_cents: cents,
          },
          relationships: { campaign: { data: { type: 'campaign', id } } },
        },
      ]),
    })),
    'GET /api/posts': signedIn(({ query, headers }) => {
      const posts = campaigns.get(query.get('filter[campaign_id]') ?? '')?.posts.toReversed() ?? []
      const start = Number(query.get('page[cursor]'))
      const end = start + Number(query.get('page[count]'))
      const next = new URLSearchParams(query)
      next.set('page[cursor]', String(end))
      return {
        data: posts.slice(start, end).map(({ id, title, content, canView, publishedAt }) => ({
          type: 'post',
          id,
          attributes: {
            title,
            content,
            current_user_can_view: canView,
            is_paid: !canView,
            published_at: publishedAt,
            url: `http://${headers.host}/posts/${id}`,
          },
        })),
        links: end < posts.length ? { next: `http://${headers.host}/api/posts?${next}` } : {},
        meta: { pagination: { total: posts.length } },
      }
    }),
  })

  return {
    ...server,
    account,
    campaigns,
    /** 0 cents means free. */
    addCampaign(id: string, name: string, cents = 500) {
      const campaign: Campaign = { name, cents, posts: [] }
      campaigns.set(id, campaign)
      function publish(title: string, post: Partial<Post> = {}): Post {
        const publishedAt = new Date(Date.UTC(2024, 0, ++postCount)).toISOString()
        const made = {
          id: String(postCount),
          title,
          content: `<p>Text of ${title}</p>`,
          canView: true,
          publishedAt,
          ...post,
        }
        campaign.posts.push(made)
        return made
      }
      return Object.assign(campaign, { publish })
    },
  }
}
