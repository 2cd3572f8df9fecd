import { AnimatedLegendList } from '@legendapp/list/reanimated'
import { ScrollView } from 'react-native-gesture-handler'

/** The recycling list that takes animated properties and scroll handlers of the interface thread. */
export const AnimatedFlashList = AnimatedLegendList
/** What a recycling list scrolls with where rows or pages around it have gestures of their own. */
export const GestureScrollComponent = ScrollView
