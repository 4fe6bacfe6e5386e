import type { ServerHealth } from '../../../src/contract/access'

export type OpenCodeEvent = {
  id: string
  created: number
  type: string
  location?: { directory: string; workspaceID?: string }
  data: Record<string, unknown>
}

export type OpenCodeState = {
  running: boolean
  ready: boolean
  /** As it was found last, also when it is too old to be used. */
  version: string | null
  /** A sentence for the user, with what to do about it. */
  lastError: string | null
  /** Nothing answers at this address, which the user has named. */
  silentAddress?: string | null
  port: number | null
  /** What GET /health tells about starts and failures, in the form of its answer. */
  history?: Pick<
    ServerHealth,
    'lastManagedOpenCodeProcess' | 'lastOpenCodeHealthFailure' | 'lastOpenCodeLaunchDiagnostics' | 'lastOpenCodeRestartDiagnostics'
  >
}

/** The server's own OpenCode, and those of the isolated spaces. Folders and sessions tell whom a call is for. */
export type OpenCodeLink = {
  /** Sends a request to OpenCode with the server's own credentials. Rejects with OpenCodeDownError while it is down. */
  request(path: string, init?: RequestInit & { directory?: string }): Promise<Response>
  /** Of the OpenCode that works for this folder; without one, of the server's own. */
  state(directory?: string | null): OpenCodeState
  /** The isolated space whose OpenCode has this session; null: the server's own has it, or nobody. */
  spaceOf(sessionId: string): string | null
  /** Asks the agent that this server has started to end. It is started again at once, with the settings as they are then. */
  endAgent(): void
  /** Resolves true as soon as OpenCode answers, false when it still does not after this time. */
  waitUntilReady(milliseconds: number): Promise<boolean>
  /** Every event of OpenCode, in order. `json` is the event as OpenCode wrote it, for whoever passes it on. */
  onEvent(listener: (event: OpenCodeEvent, json?: string) => void): () => void
  /** Events may be missing: those of the server's own OpenCode (null), or those of one isolated space. */
  onGap(listener: (space: string | null) => void): () => void
}
