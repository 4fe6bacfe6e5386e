import { getRuntimeKey } from '../../runtime/endpoint'

/** A prompt that did not reach OpenCode. */
export type RejectedSendReport = {
  sessionId: string
  messageId: string
  directory: string | null
  /** Of the answer; missing when there was none. */
  status?: number
  /** The failure left open whether the prompt had arrived. */
  ambiguous: boolean
  /** OpenCode was asked whether it had. */
  confirmationChecked: boolean
  reason: string
}

const kept = 100
let reports: (RejectedSendReport & { at: number; runtimeKey: string })[] = []

export function recordRejectedSend(report: RejectedSendReport): void {
  reports = [...reports, { ...report, at: Date.now(), runtimeKey: getRuntimeKey() }].slice(-kept)
}

/** Of this page's life, the newest last. For diagnostics. */
export function listRecentRejectedSends(): readonly (RejectedSendReport & { at: number })[] {
  return reports.filter(({ runtimeKey }) => runtimeKey === getRuntimeKey())
}
