/** Spaces out the reports of a recurring event, and counts the occurrences in between. */
export class ReportGate {
  private occurrences = 0
  private reports = 0
  private lastReportAt = -Infinity

  /** Counts one occurrence. Returns how many there were since the last report, or 0 when none is due. */
  pass(at: number, gapMs: number, maxReports = Infinity): number {
    const occurrences = ++this.occurrences
    if (this.reports >= maxReports || at - this.lastReportAt < gapMs) return 0
    this.occurrences = 0
    this.reports++
    this.lastReportAt = at
    return occurrences
  }
}
