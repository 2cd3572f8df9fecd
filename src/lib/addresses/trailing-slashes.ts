export const withoutTrailingSlashes = (address: string): string => address.replace(/(?<!\/)\/+$/, '')
