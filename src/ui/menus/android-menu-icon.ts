import { IS_ANDROID } from '#app/platform/system.ts'
import { MATERIAL_SYMBOL_MAP } from '#app/ui/symbols.ts'

/** Returns the additional properties of a menu item's icon on Android. Add them to the symbol's name. */
export function androidMenuIcon(symbol: string): { androidIconName?: string } {
  const name = IS_ANDROID ? MATERIAL_SYMBOL_MAP[symbol] : undefined
  return name ? { androidIconName: `ms_${name}` } : {}
}
