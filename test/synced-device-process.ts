import { openCloudFolder } from '../host/cloud/cloud-folder.ts'
import { connectDevice } from './connect-device.ts'
import type { Actions } from './synced-device-actions.ts'

const [data, folder, begins] = process.argv.slice(2)
connectDevice(data!)
openCloudFolder(folder!, { begins: begins === 'true' })
// the app's modules ask the device for its folders as they load
const loading = import('./synced-device-actions.ts')

process.on('message', async ([name, given]: [keyof Actions, unknown[]]) => {
  try {
    process.send!({ result: await Reflect.apply((await loading).actions[name], null, given) })
  } catch (error) {
    process.send!({ error: String(error) })
  }
})
process.on('disconnect', () => process.exit())
