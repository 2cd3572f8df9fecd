import { Parser } from 'htmlparser2'
import { fetchWithAuth } from '#app/core/http-authentication.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { resolveSearchTemplate } from './addresses.ts'
import { DEFAULT_TIMEOUT_MS, type FeedRequest } from './fetch-feed.ts'

/** Prefers a template for a feed, because Project Gutenberg lists the one for its web page first. */
function findTemplate(description: string): string | undefined {
  const urls: { template: string; type: string }[] = []
  const onopentag = (name: string, { template, type = '' }: Record<string, string>) => {
    if (/^(\w+:)?url$/i.test(name) && template) urls.push({ template, type })
  }
  new Parser({ onopentag }, { xmlMode: true }).end(description)
  return (urls.find(({ type }) => type.includes('atom+xml')) ?? urls[0])?.template
}

export async function fetchOpenSearchTemplate({ url, basicAuth }: FeedRequest): Promise<string> {
  const headers = { Accept: 'application/opensearchdescription+xml, application/xml, text/xml' }
  const fail = (error: unknown) => {
    throw new Error(`Failed to fetch OpenSearch description: ${syncErrorMessage(error)}`)
  }
  const response = await fetchWithAuth(
    url,
    { headers, signal: AbortSignal.timeout(DEFAULT_TIMEOUT_MS), namedBy: '' },
    basicAuth,
  ).catch(fail)
  if (!response.ok) throw new Error(`OpenSearch description fetch failed with status ${response.status}`)
  const template = findTemplate(await response.text().catch(fail))
  if (!template) throw new Error('No URL template found in OpenSearch description')
  return resolveSearchTemplate(template, url)
}
