import type { ServerHealth, SystemInfo } from '../../../contract/access'
import type { DiagnosticEvent, LocalDiagnostics } from '../../../contract/diagnostics'
import type { RequestTrouble } from '../../../runtime/request-log'
import type { RejectedSendReport } from '../../../sessions/sending/rejected-sends'
import type { SessionErrorReport } from '../../../sync/activity/session-errors'
import type { ProbeResult } from './probe-api-target'

export type ResolutionRecord = { data: Readonly<Record<string, unknown>> | null; error: string | null }

/** What the report is written from. Undefined: still asked for. Null: no answer. */
export type ReportFacts = {
  startedAt: number
  endedAt?: number
  appVersion: string | undefined
  origin: string
  apiBase: string
  sdkBase: string
  /** By which way the window reaches its server. */
  way: string
  connection: string
  startFailure: string | null
  eventStream: string
  directory: string
  userAgent: string
  macosMajor: number | null
  memory: readonly string[]
  sessionErrors: readonly SessionErrorReport[]
  rejectedSends: readonly (RejectedSendReport & { at: number })[]
  troubles: readonly RequestTrouble[]
  openRequests: readonly { since: number }[]
  system?: SystemInfo | null
  health?: ServerHealth | null
  resolution?: ResolutionRecord
  /** By the target's label. */
  probes: Readonly<Record<string, ProbeResult>>
  local?: LocalDiagnostics | null
  isLocalServer: boolean
  /** What the health of a server elsewhere tells; it goes into no record of this window. */
  remoteEvents: readonly DiagnosticEvent[]
}
