import '@expo/metro-runtime'
import '../../src/start-device.ts'
import '../../src/global.css'
import { ExpoRoot } from 'expo-router'
import { renderRootComponent } from 'expo-router/build/renderRootComponent'
import { routeTable } from '../../src/routes/table.ts'

/** The app with the number of routes in its address: the tabs first, then all others, then copies of a detail page. */
const wanted = Number(new URLSearchParams(location.search).get('routes') ?? 10)
const isFrame = (id: string) => /^\.\/(\(root\)\/)?(\(tabs\)\/)?(\w+\/)?(_layout|index)\.tsx$/.test(id)
const own = routeTable.keys().toSorted((a, b) => Number(isFrame(b)) - Number(isFrame(a)))
const detail = './(root)/(tabs)/home/book/[uuid].tsx'
const ids = Array.from({ length: wanted }, (_, at) => own[at] ?? detail.replace('book', `copy-${at}`))

const table = Object.assign((id: string) => routeTable(own.includes(id) ? id : detail), {
  keys: () => ids,
  resolve: (id: string) => id,
  id: 'routes',
})
renderRootComponent(() => <ExpoRoot context={table as never} />)
