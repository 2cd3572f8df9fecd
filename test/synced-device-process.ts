import { openCloudFolder } from '../host/cloud/cloud-folder.ts'
import { connectDevice } from './connect-device.ts'

const [data, folder, begins, kind] = process.argv.slice(2)
connectDevice(data!)
openCloudFolder(folder!, { begins: begins === 'true' })
// The app's modules need the device's folders when they are loaded
const loading = import(`./${kind}-device-actions.ts`) as Promise<{
  actions: Record<string, (...given: unknown[]) => unknown>
}>

process.on('message', async ([name, given]: [string, unknown[]]) => {
  try {
    process.send!({ result: await Reflect.apply((await loading).actions[name]!, null, given) })
  } catch (error) {
    process.send!({ error: String(error) })
  }
})
process.on('disconnect', () => process.exit())
