/*
 * How far each server's clock is ahead of this device's, by origin. Needed to compare the times of places that were read
 * here and elsewhere.
 */

const leads = new Map<string, number>()
/** The "Date" header has only whole seconds, and answers take time. */
const TOLERANCE_MS = 5000
const originOf = (address: string) => URL.parse(address)?.origin ?? address

export function noteServerClock(address: string, { headers }: Pick<Response, 'headers'>): void {
  const lead = Date.parse(headers.get('date') ?? '') - Date.now()
  if (!Number.isNaN(lead) && Math.abs(lead - clockLeadOf(address)) > TOLERANCE_MS)
    leads.set(originOf(address), Math.abs(lead) > TOLERANCE_MS ? lead : 0)
}

export const clockLeadOf = (address: string): number => leads.get(originOf(address)) ?? 0
