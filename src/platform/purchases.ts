type StoreProduct = { identifier: string; title: string; price: number; priceString: string }
export type StorePackage = { identifier: string; product: StoreProduct }
type StoreOffering = { identifier: string; availablePackages: StorePackage[] }
/** The customer's record after a purchase. */
export type CustomerInfo = Record<string, unknown>

export type PurchaseService = {
  configure: (apiKey: string) => void
  getOfferings: () => Promise<StoreOffering[]>
  getProducts: (identifiers: readonly string[]) => Promise<StoreProduct[]>
  purchasePackage: (pkg: StorePackage) => Promise<CustomerInfo>
  purchaseProduct: (product: StoreProduct) => Promise<CustomerInfo>
  isCancellation: (error: unknown) => boolean
}

/** The purchase service of the platform's store. A browser has none. */
export const purchaseService = undefined as PurchaseService | undefined
