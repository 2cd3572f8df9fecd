/**
 * The colours that a system takes from its wallpaper, by the name of their role, such as "onPrimary". Phones have them
 * from Android 12 on, a computer has none.
 */
export type DynamicColors = { colorOf: (role: string, mode: 'light' | 'dark') => unknown }
export const dynamicColors: DynamicColors | undefined = undefined as DynamicColors | undefined
