import { db } from '#app/database/handles.ts'
import type { SerialChapter } from '#app/database/schema.ts'

/** All chapters that are there by now count as read and as told of. A story that is followed already stays as it is. */
export async function followFiction(
  fictionId: string,
  { title, chapters }: { title: string; chapters: SerialChapter[] },
  now = Date.now(),
): Promise<void> {
  const newest = Math.max(0, ...chapters.map(({ publishedAt }) => publishedAt ?? 0))
  await db
    .insertInto('royalRoadFiction')
    .values({
      fictionId,
      title,
      chapters: JSON.stringify(chapters),
      readThroughAt: newest,
      notifiedThroughAt: newest,
      checkedAt: now,
      addedAt: now,
    })
    .onConflict((conflict) => conflict.doNothing())
    .execute()
}
