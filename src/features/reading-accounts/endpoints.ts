import { listReadingAccounts, type ReadingAccount } from '#app/database/reading-accounts.ts'
import { attempt } from '#app/store/api/attempts.ts'
import { localApi } from '#app/store/api/local-api.ts'

/** Accounts with services that keep track of what somebody reads. */
const readingAccountEndpoints = localApi.injectEndpoints({
  endpoints: (build) => ({
    listReadingAccounts: build.query<ReadingAccount[], void>({
      queryFn: () => attempt(listReadingAccounts),
      providesTags: [{ type: 'ReadingAccounts', id: 'LIST' }],
    }),
  }),
})

export const { useListReadingAccountsQuery } = readingAccountEndpoints
