type ReportActivity = (isActive: boolean) => void

let report: ReportActivity | null = null

/** Whoever sends notices to devices enters here how it learns on which of them the user is looking already. */
export function registerActivityReport(send: ReportActivity): void {
  report = send
}

export function getActivityReport(): ReportActivity | null {
  return report
}
