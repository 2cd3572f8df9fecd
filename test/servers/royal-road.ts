import { type Reply, startTestServer, type TestRequest } from './base.ts'

type Chapter = { id: number; title: string; html: string; date: Date }

const FEED_LENGTH = 3
const html = (body: string, status = 200): Reply => ({
  status,
  headers: { 'content-type': 'text/html; charset=utf-8' },
  body: `<!doctype html><style>.thief { display: none }</style>${body}`,
})

/** Starts a test server like Royal Road with one story, number 42. Its feed lists only the newest chapters. */
export async function startRoyalRoad(title = 'The Long Stair') {
  const chapters: Chapter[] = []
  /** While `checks` is true, a browser without the cookie gets the site's check instead of a page. */
  const settings = { checks: false, title, cover: '/covers/first.png' }
  const pathOf = ({ id }: Chapter) => `/fiction/42/story/chapter/${id}/name`
  const page = (render: (request: TestRequest) => string) => (request: TestRequest) =>
    settings.checks && !request.headers.cookie?.includes('passed=1')
      ? html(
          `<title>Just a moment...</title><button id="human" onclick="document.cookie = 'passed=1; path=/'; location.reload()">I am a person</button>`,
          403,
        )
      : html(render(request))

  const server = await startTestServer({
    'GET /fiction/syndication/42': ({ headers }) => ({
      body: `<rss version="2.0"><channel><title>${settings.title}</title>${chapters
        .slice(-FEED_LENGTH)
        .toReversed()
        .map(
          (chapter) =>
            `<item><title>${settings.title} - ${chapter.title}</title><link>http://${headers.host}${pathOf(chapter)}</link><pubDate>${chapter.date.toUTCString()}</pubDate></item>`,
        )
        .join('')}</channel></rss>`,
    }),
    'GET /fiction/42': page(
      () =>
        `<div class="fic-header"><img class="thumbnail" src="${settings.cover}"><h1>${settings.title}</h1><a href="/profile/7">Wren Hale</a></div><table id="chapters"><tbody>${chapters
          .map(
            (chapter) =>
              `<tr><td><a href="${pathOf(chapter)}">${chapter.title}</a></td><td><time unixtime="${chapter.date.getTime() / 1000}"></time></td></tr>`,
          )
          .join('')}</tbody></table>`,
    ),
    'GET /fiction/42/story/chapter/:id/name': page(({ params }) => {
      const chapter = chapters.find(({ id }) => String(id) === params.id)
      return chapter
        ? `<div class="chapter-content">${chapter.html}<p class="thief">Stolen from the site</p></div><div class="author-note-portlet"><h2>A note</h2><div class="author-note">Thanks for reading</div></div>`
        : '<title>Not Found</title>'
    }),
  })

  return {
    ...server,
    settings,
    chapters,
    publish(name: string, text = `<p>Text of ${name}</p>`): void {
      const id = (chapters.at(-1)?.id ?? 0) + 1
      chapters.push({ id, title: name, html: text, date: new Date(Date.UTC(2024, 0, id)) })
    },
  }
}
