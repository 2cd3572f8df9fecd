import { openDatabase } from '#app/database/connection/native-database.ts'
import { connect, fileAddress } from '#app/platform/bridge/device.ts'
import { files } from '#app/platform/storage/files.ts'
import { hostDevice } from '#app/platform/bridge/host-device.ts'
import { downloadAsync } from '#app/platform/downloads.ts'
import { player } from '#app/platform/player.ts'
import '../test/heard.ts'
import { median, medianOf, timed } from './measure.ts'

connect(hostDevice()!)

const libraryModules = () => import('./library-page.ts')
/** The app's own modules, for code that the areas run inside the page. */
const modules = {
  openDatabase,
  files,
  fileAddress,
  downloadAsync,
  player,
  median,
  medianOf,
  timed,
  libraryModules,
}
Object.assign(globalThis, {
  app: modules,
  // the app's own build writes its settings in
  process: { env: {} },
  library: openDatabase('bench.db'),
  reader: openDatabase('bench.db', { readOnly: true }),
})
declare global {
  var app: typeof modules
  /** Two connections to one file, as the app has them. */
  var library: ReturnType<typeof openDatabase>
  var reader: ReturnType<typeof openDatabase>
}
