import { openDatabase } from '#app/database/connection/native-database.ts'
import { connect, fileAddress } from '#app/platform/bridge/device.ts'
import { hostDevice } from '#app/platform/bridge/host-device.ts'
import { downloadAsync } from '#app/platform/downloads.ts'
import { player } from '#app/platform/player.ts'
import { files } from '#app/platform/storage/files.ts'
import '../test/heard.ts'
import { median, medianOf, medianOfHundreds, timed } from './measure.ts'

const device = hostDevice()!
connect(device)

/** Returns how many statements `work` sends to the host. */
async function countQueries(work: () => Promise<unknown>): Promise<number> {
  let count = 0
  connect({
    ...device,
    call(service, name, given) {
      if (service === 'database') count++
      return device.call(service, name, given)
    },
  })
  await work()
  connect(device)
  return count
}

const libraryModules = () => import('./library-page.ts')
/** The app's modules, for code that runs inside the page. */
const modules = {
  countQueries,
  openDatabase,
  files,
  fileAddress,
  downloadAsync,
  player,
  median,
  medianOf,
  medianOfHundreds,
  timed,
  libraryModules,
}
Object.assign(globalThis, {
  app: modules,
  // The app's build replaces these values
  process: { env: {} },
  library: openDatabase('bench.db'),
  reader: openDatabase('bench.db', { readOnly: true }),
})
declare global {
  var app: typeof modules
  /** Two connections to one file, like in the app. */
  var library: ReturnType<typeof openDatabase>
  var reader: ReturnType<typeof openDatabase>
}
