import { ok } from 'node:assert'
import { randomBytes } from 'node:crypto'
import { appendFileSync, copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { retry } from 'es-toolkit/function'
import type { Page } from 'playwright-core'
import { timeUntilShown } from './built-app.ts'

/* Functions that several areas share. */

export const button = (page: Page, name: string | RegExp) =>
  page
    .getByRole('button', { name, exact: true })
    .and(page.locator(':not([inert] *)'))
    .filter({ visible: true })
    .last()

export const seen = (page: Page, text: string | RegExp) =>
  page.getByText(text, { exact: true }).filter({ visible: true }).first()
export const until = (isDone: () => unknown): Promise<void> =>
  retry(async () => ok(isDone()), { retries: 6000, delay: 10 })

export function scratchFolder() {
  const path = mkdtempSync(join(tmpdir(), 'lectern-bench-'))
  return {
    file: (name: string) => join(path, name),
    [Symbol.dispose]: () => rmSync(path, { recursive: true }),
  }
}

/** Writes the sample audiobook with random data added, so that each file is different. */
export function writeLargeM4b(path: string, megabytes: number): void {
  copyFileSync('test/samples/tale.m4b', path)
  const header = Buffer.from('sizemdat')
  header.writeUInt32BE(header.length + megabytes * 2 ** 20)
  appendFileSync(path, header)
  const noise = randomBytes(2 ** 20)
  for (let written = 0; written < megabytes; written++) appendFileSync(path, noise)
}

/** Waits until the page has sent nothing to its host for a second, so that earlier steps are completed. */
const untilQuiet = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<void>((done) => {
        // oxlint-disable-next-line typescript/unbound-method -- called with its socket
        const { send } = WebSocket.prototype
        const finish = () => {
          WebSocket.prototype.send = send
          done()
        }
        let timer = setTimeout(finish, 1000)
        WebSocket.prototype.send = function (message) {
          clearTimeout(timer)
          timer = setTimeout(finish, 1000)
          send.call(this, message)
        }
      }),
  )

/** Chooses the file on the Add Books page. Returns the time until the book's page is visible. */
export async function importByPicker(page: Page, path: string): Promise<number> {
  if (!page.url().endsWith('/add-books')) await page.goto(new URL('/home/add-books', page.url()).href)
  const chooser = page.waitForEvent('filechooser')
  await page.getByText('Import a File', { exact: true }).click()
  await untilQuiet(page)
  return timeUntilShown(
    page,
    async () => (await chooser).setFiles(path),
    () => /Start (Reading|Listening)/.test(document.body.textContent),
  )
}

/** Returns the process's peak memory in MB. */
export const peakMemoryOf = (pid: number): number =>
  Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024

/** Turns a page with the keyboard, also while the chapter's frame has the focus. Returns the time until the end of the next frame. */
export async function timePageTurn(page: Page): Promise<number> {
  const watch = await page.evaluateHandle(() => ({
    ms: new Promise<number>((done) => {
      const now = () => performance.timeOrigin + performance.now()
      const pressed = ({ timeStamp, view }: KeyboardEvent) =>
        requestAnimationFrame(() => setTimeout(() => done(now() - view!.performance.timeOrigin - timeStamp)))
      const chapters = [...document.querySelectorAll('iframe')].flatMap(
        ({ contentWindow }) => contentWindow ?? [],
      )
      for (const each of [window, ...chapters])
        each.addEventListener('keydown', pressed, { once: true, capture: true })
    }),
  }))
  await page.keyboard.press('ArrowRight')
  return watch.evaluate(({ ms }) => ms)
}
