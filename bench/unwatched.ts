import type { Browser, Page } from 'playwright-core'

/**
 * A page that Playwright doesn't follow: it takes a copy of all that a page sends and receives, which takes longer than
 * the sending.
 */
export async function openUnwatched(browser: Browser, address: string): Promise<Pick<Page, 'evaluate'>> {
  const session = await browser.newBrowserCDPSession()
  const { browserContextId } = await session.send('Target.createBrowserContext')
  const { targetId } = await session.send('Target.createTarget', { url: 'about:blank', browserContextId })
  const { sessionId } = await session.send('Target.attachToTarget', { targetId })

  type Told = { id?: number; method?: string; result?: Evaluated; error?: { message: string } }
  type Evaluated = {
    result: { value?: unknown }
    exceptionDetails?: { exception?: { description?: string } }
  }
  const waiting = new Map<number | string, (told: Told) => void>()
  session.on('Target.receivedMessageFromTarget', ({ message }) => {
    const told = JSON.parse(message) as Told
    waiting.get(told.id ?? told.method!)?.(told)
  })
  let last = 0
  async function ask(method: string, params: object) {
    const { promise, resolve } = Promise.withResolvers<Told>()
    waiting.set(++last, resolve)
    const message = JSON.stringify({ id: last, method, params })
    await session.send('Target.sendMessageToTarget', { sessionId, message })
    const { result, error } = await promise
    const failure = error?.message ?? result?.exceptionDetails?.exception?.description
    if (failure) throw new Error(failure)
    return result!
  }

  const loaded = new Promise<Told>((done) => waiting.set('Page.loadEventFired', done))
  await ask('Page.enable', {})
  await ask('Page.navigate', { url: address })
  await loaded
  const evaluate = async (run: unknown, given?: unknown) => {
    const expression = `(${String(run)})(${JSON.stringify(given) ?? ''})`
    const asked = { expression, awaitPromise: true, returnByValue: true, userGesture: true }
    return (await ask('Runtime.evaluate', asked)).result.value
  }
  return { evaluate: evaluate as Page['evaluate'] }
}
