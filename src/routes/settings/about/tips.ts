import { once } from 'es-toolkit/function'
import { purchasesKey } from '#app/core/build-flags.ts'
import {
  type CustomerInfo,
  type PurchaseService,
  purchaseService,
  type StorePackage,
} from '#app/platform/purchases.ts'

const TIP_OFFERING_ID = 'tips'
const TIP_TIERS = {
  tip099: { id: 'tip_099', title: 'A Token of Appreciation', icon: 'heart' },
  tip299: { id: 'tip_299', title: 'A Coffee', icon: 'cup.and.saucer.fill' },
  tip499: { id: 'tip_499', title: 'A Lunch', icon: 'bag.fill' },
  tip1499: { id: 'tip_1499', title: 'A Good Book', icon: 'book.closed.fill' },
  tip9999: { id: 'tip_9999', title: 'A Standing Ovation', icon: 'sparkles' },
}

export type TipRow = { key: string; title: string; price: string; icon: string; pkg: StorePackage }

/** Returns the cheapest first. */
export const tipRowsFromPackages = (packages?: readonly StorePackage[] | null): TipRow[] =>
  (packages ?? [])
    .filter(({ product }) => product.priceString.trim())
    .toSorted((a, b) => a.product.price - b.product.price)
    .map((pkg) => {
      const { identifier, title, priceString } = pkg.product
      const tier = Object.values(TIP_TIERS).find(({ id }) => id === identifier) ?? {
        title: 'A Tip',
        icon: 'heart',
      }
      return {
        key: pkg.identifier,
        title: title.trim() || tier.title,
        price: priceString,
        icon: tier.icon,
        pkg,
      }
    })

const configure = once((service: PurchaseService) => service.configure(purchasesKey()))
function store(): PurchaseService {
  if (!purchaseService || !purchasesKey()) throw new Error('Purchases are not available.')
  configure(purchaseService)
  return purchaseService
}

/** Returns null without a store, and after any failure. */
export async function getTipOffering() {
  try {
    return (await store().getOfferings()).find(({ identifier }) => identifier === TIP_OFFERING_ID) ?? null
  } catch {
    return null
  }
}

/** Returns null when the user cancels. */
async function purchase(
  buy: (service: PurchaseService) => Promise<CustomerInfo>,
): Promise<CustomerInfo | null> {
  const service = store()
  return buy(service).catch((error: unknown) => {
    if (service.isCancellation(error)) return null
    throw error
  })
}
export const purchaseRevenueCatPackage = (pkg: StorePackage) =>
  purchase((service) => service.purchasePackage(pkg))
