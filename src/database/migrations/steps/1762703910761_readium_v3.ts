/*
 * Changes the `href` inside the stored locators of positions, bookmarks and highlights to a
 * percent-encoded path without a leading slash, and back in `down`. Both directions share one loop
 * and differ only in the string function they pass to it.
 */
import { decodeJson } from '#app/database/migrations/preference-rows.ts'
import { updateEach, type Handle } from '#app/database/migrations/statements.ts'

async function rewriteHrefs(db: Handle, rewrite: (href: string) => string) {
  for (const table of ['position', 'bookmark', 'highlight']) {
    const rows = await db.selectFrom(table).select(['uuid', 'locator']).execute()
    // A locator that does not decode to something with a string `href` yields an empty array,
    // which `flatMap` drops, so that row is not among the changes.
    const changes = rows.flatMap(({ uuid, locator: stored }) => {
      const locator = decodeJson(stored) as { href?: unknown } | null | undefined
      if (typeof locator?.href !== 'string') return []
      return { uuid, value: JSON.stringify({ ...locator, href: rewrite(locator.href) }) }
    })
    await updateEach(db, table, 'locator', changes)
  }
}

/** "/a b.xhtml" becomes "a%20b.xhtml". */
export const up = (db: Handle) => rewriteHrefs(db, (href) => encodeURI(href).replace(/^\//, ''))
/**
 * "a%20b.xhtml" becomes "/a b.xhtml".
 */
export const down = (db: Handle) => rewriteHrefs(db, (href) => `/${decodeURI(href)}`)
