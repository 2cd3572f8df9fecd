import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { filledLibrary } from '../e2e/filled-library.ts'
import { openBuiltApp, timeWithLongestBlock } from './built-app.ts'
import type { Area } from './measure.ts'

/** Longer than the delays after which background work begins. */
const REST_MS = 6000

const shown = (page: Page, text: string | RegExp) => page.getByText(text).filter({ visible: true }).first()
const button = (page: Page, name: string) =>
  page.getByRole('button', { name, exact: true }).filter({ visible: true }).last()

/** Switches sync on, which runs all passes. Returns how many records and rows they wrote. */
async function countWritesOfPasses(page: Page, frames: string[]): Promise<number> {
  frames.length = 0
  await page.getByRole('switch', { name: 'Sync across my devices' }).click()
  // The passphrase is written to the cloud after the last pass
  const last = () => frames.findIndex((frame) => frame.includes('EncryptionProbe'))
  while (last() < 0) await page.waitForTimeout(50)
  return frames
    .slice(
      frames.findIndex((frame) => frame.includes('"fetchRecords"')),
      last(),
    )
    .filter((frame) => /"putRecord"|"keyValues","set"|"execute",\[\d+,"\s*(insert|update|delete)/.test(frame))
    .length
}

export const backups: Area = async function* ({ browser }) {
  const cloud = mkdtempSync(join(tmpdir(), 'lectern-cloud-'))
  await using app = await openBuiltApp(browser, {
    data: await filledLibrary(10_000),
    options: ['--new-cloud', cloud],
  })
  const { page, host } = app
  const frames: string[] = []
  page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => frames.push(payload.toString().slice(0, 200))),
  )
  const open = (path: string) => page.goto(`${host.origin}/home/settings/${path}`)
  async function rest() {
    do {
      frames.length = 0
      await page.waitForTimeout(REST_MS)
    } while (frames.some((frame) => frame.includes('"database"')))
  }

  await open('server-backup')
  await rest()
  await button(page, 'Back Up Now').click()
  await page.getByRole('dialog').getByLabel('Set Passphrase').last().fill('low tide')
  const backup = await timeWithLongestBlock(page, async () => {
    await Promise.all([shown(page, /\(\d of 5\)/).waitFor(), button(page, 'OK').click()])
    await shown(page, 'Last successful backup').waitFor()
  })
  yield { name: 'a backup of 10,000 books', measured: backup.ms, atMost: 5000, unit: 'ms' }
  yield { name: 'its longest block', measured: backup.longestBlock, atMost: 100, unit: 'ms' }

  await shown(page, 'All Backups').click()
  await shown(page, /^Manual · /).click()
  await shown(page, 'Delete Backup').waitFor()
  await button(page, 'Restore').click()
  await shown(page, 'Restore This Backup?').waitFor()
  const restore = await timeWithLongestBlock(page, async () => {
    await Promise.all([shown(page, /\(\d of 5\)/).waitFor(), button(page, 'Restore').click()])
    await shown(page, 'Restore complete').waitFor()
  })
  yield { name: 'its restore', measured: restore.ms, atMost: 10_000, unit: 'ms' }
  yield { name: "the restore's longest block", measured: restore.longestBlock, atMost: 100, unit: 'ms' }

  await open('sync-network')
  if (!(await countWritesOfPasses(page, frames))) throw new Error("The first sync's writes weren't seen")
  await rest()
  await page.getByRole('switch', { name: 'Sync across my devices' }).click()
  await page.waitForTimeout(1000)
  yield {
    name: 'a sync with nothing changed',
    measured: await countWritesOfPasses(page, frames),
    atMost: 0,
    unit: 'writes',
  }
  rmSync(cloud, { recursive: true })
}
