import '@expo/metro-runtime'
import '../../src/start-device.ts'
import '../../src/global.css'
import { ExpoRoot } from 'expo-router'
import { renderRootComponent } from 'expo-router/build/renderRootComponent'
import { routeTable } from '../../src/routes/table.ts'

/** The app with as many routes as the address says: its first ones, or all of them and copies of the last. */
const wanted = Number(new URLSearchParams(location.search).get('routes'))
const own = routeTable.keys()
const last = own.at(-1)!
const keys = Array.from({ length: wanted }, (_, at) => own[at] ?? last.replace('.tsx', `-${at}.tsx`))
const load = (id: string) => routeTable(own.includes(id) ? id : last)
const table = Object.assign(load, { keys: () => keys, resolve: (id: string) => id, id: 'routes' })

renderRootComponent(() => <ExpoRoot context={table as never} />)
