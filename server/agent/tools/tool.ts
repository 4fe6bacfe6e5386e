import type { Metadata, PermissionAsk, Run } from '../kernel'

/** What a tool gets beside its input. */
export type ToolCall = {
  run: Run
  /** The folder the session works in; tools change nothing outside of it. */
  directory: string
  /** Aborted when the user interrupts. */
  signal: AbortSignal
  messageID: string
  callID: string
  /** Variables for the programs this call starts. */
  environment: Record<string, string>
  /** Replaces what is shown about the call while it runs. */
  report(metadata: Metadata): void
  /** Returns when rules or user allow it, and fails the call when they do not. */
  allow(ask: Omit<PermissionAsk, 'source'>): Promise<void>
}

export type ToolFile = { type: 'file'; uri: string; mime: string; name?: string }
export type ToolResult = { text: string; files?: ToolFile[]; metadata?: Metadata }

export type Tool<Input> = (input: Input, call: ToolCall) => Promise<ToolResult>

/** A call that ends as an error. `result` is what it had produced until then. */
export class ToolFailure extends Error {
  constructor(
    message: string,
    readonly type = 'tool.failed',
    readonly result: Partial<ToolResult> = {},
  ) {
    super(message)
    this.name = 'ToolFailure'
  }
}
