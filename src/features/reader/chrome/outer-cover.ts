import { skipToken } from '@reduxjs/toolkit/query'
import { useEffect, useEffectEvent, useMemo, useState } from 'react'
import { PixelRatio } from 'react-native'
import { logger } from '#app/core/logging/logger.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { bookCoverArt } from '#app/features/covers/cover-art.ts'
import { coverAuthHeaders, useGetServerCoverAuthQuery } from '#app/features/covers/credentials.ts'
import { errorText } from '#app/lib/errors/error-text.ts'
import { appState, onAppState } from '#app/platform/app-state.ts'
import { outerCoverModule } from '#app/platform/display/display.ts'
import { dataDirectory } from '#app/platform/storage/folders.ts'
import { useGetGlobalPreferencesQuery } from '#app/store/preference-endpoints.ts'
import { IS_IPHONE_DUO, useDisplayFeatures } from '#app/ui/layout/display-features.ts'
import { outerCoverContent, outerCoverWanted } from './chrome-rules.ts'

/** Keeps the open book's cover on the outer display of the dual-screen phone. */
export function useOuterCover(book: EntryBook, { visible }: { visible: boolean }): void {
  const { data: preferences } = useGetGlobalPreferencesQuery()
  const { hinge } = useDisplayFeatures()
  const [appActive, setAppActive] = useState(() => appState() === 'active')
  useEffect(() => onAppState((state) => setAppActive(state === 'active')), [])
  const wanted = outerCoverWanted({
    switchOn: preferences?.showOuterCover ?? false,
    isDuo: IS_IPHONE_DUO,
    supported: outerCoverModule?.isSupported ?? false,
    hingeStatus: hinge?.status,
    visible,
    appActive,
  })
  const { serverUuid } = book
  const { data: auth } = useGetServerCoverAuthQuery(wanted && serverUuid ? { serverUuid } : skipToken)

  const content = useMemo(() => {
    if (!wanted) return null
    const kind = book.ebookCoverUrl || book.ebookCoverLocalPath || book.ebook ? 'ebook' : 'audio'
    const { sources } = bookCoverArt({
      book,
      kind,
      baseUrl: book.serverBaseUrl ?? auth?.baseUrl,
      dataDirectory,
      pixelRatio: PixelRatio.get(),
    })
    return outerCoverContent({
      sources,
      headersFor: (uri) => coverAuthHeaders(uri, auth),
      title: book.title,
      author: book.authors[0]?.name ?? null,
    })
  }, [wanted, book, auth])

  const [started, setStarted] = useState(false)
  const start = useEffectEvent(async () => (content ? outerCoverModule?.start(content) : undefined))
  useEffect(() => {
    if (!wanted) return
    let ended = false
    void start()
      .catch(errorText)
      .then((result) => {
        if (ended) return
        if (result === 'started') setStarted(true)
        else logger.info(`[outer-cover] not started: ${result}`)
      })
    return () => {
      ended = true
      setStarted(false)
      outerCoverModule?.stop()
    }
  }, [wanted])
  useEffect(() => {
    if (started && content) outerCoverModule?.update(content)
  }, [started, content])
}
