import '@expo/metro-runtime'
import '../../src/start-device.ts'
import '../../src/global.css'
import * as list from '@legendapp/list/react-native'
import { ExpoRoot, Stack } from 'expo-router'
import { renderRootComponent } from 'expo-router/build/renderRootComponent'
import { View } from 'react-native'
import * as gestures from 'react-native-gesture-handler'
import * as motion from 'react-native-reanimated'

type Metro = { context: (folder: string, deep: boolean, files: RegExp) => unknown }

/**
 * The entry for measuring the size of the interface. Contains the router, styles, lists, gestures and animations, which
 * all screens need. The other build adds all components of `src/ui` but the panels, which load when they open.
 */
const kit =
  process.env.EXPO_PUBLIC_WHOLE_KIT === 'yes'
    ? (require as unknown as Metro).context('../../src/ui', true, /^(?!.*(\.test\.|-panel\.)).*\.tsx?$/)
    : null
Object.assign(globalThis, { kept: [list, gestures, motion, kit] })

const routes = { './_layout.tsx': { default: Stack }, './index.tsx': { default: View } }
const table = Object.assign((id: keyof typeof routes) => routes[id], {
  keys: () => Object.keys(routes),
  resolve: (id: string) => id,
  id: 'routes',
})
renderRootComponent(() => <ExpoRoot context={table as never} />)
