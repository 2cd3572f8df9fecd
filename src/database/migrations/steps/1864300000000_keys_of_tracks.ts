import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js'
import { sql } from 'kysely'
import type { Handle } from '#app/database/migrations/statements.ts'
import type { AudiobookManifest } from '#app/lib/publication/manifests.ts'

type Imported = { uuid: string; bytes: number; manifest: AudiobookManifest }

/**
 * Gives imported audiobooks of many files the key by which they are recognised when they are imported again. New imports
 * have it already: it consists of the title, the size and the length of each track.
 */
export async function keysOfTracksUp(db: Handle) {
  const { rows } = await sql<Imported>`
    select book.uuid, file_size_bytes as bytes, manifest from book join audiobook on book_uuid = book.uuid
    where server_uuid is null and server_book_uuid is null and opds_entry_id is null and local_content_key is null
      and file_size_bytes > 0 and json_valid(manifest) and json_array_length(manifest, '$.readingOrder') > 1
  `.execute(db)
  for (const { uuid, bytes, manifest } of rows) {
    const seconds = manifest.readingOrder!.filter(Boolean).map(({ duration }) => duration)
    const facts = JSON.stringify([manifest.metadata?.title, bytes, seconds])
    const key = `local:${bytesToHex(sha256(utf8ToBytes(facts)))}`
    await sql`update book set local_content_key = ${key} where uuid = ${uuid}`.execute(db)
  }
}
