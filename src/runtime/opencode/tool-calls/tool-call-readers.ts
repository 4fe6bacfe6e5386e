import { isRecord } from '../../../lib/is-record'
import type { ToolInput, ToolMetadata, ToolPart, ToolState } from '../records'

// Reads what tools put into their metadata and input. Both come from outside: whatever has another form counts as absent.

/** A file that a tool changed, as the tool's metadata names it. */
export type ToolFileEntry = Record<string, unknown> & {
  patch?: string
  status?: string
  type?: string
  additions?: number
  deletions?: number
}

export function getToolMetadataFiles(metadata: ToolMetadata | undefined): ToolFileEntry[] {
  const files = metadata?.files
  return Array.isArray(files) ? files.filter(isRecord) : []
}

/** Where the file is now. */
export function getToolFileEntryPath(entry: ToolFileEntry): string | undefined {
  return firstText(entry, 'movePath', 'file', 'filePath', 'relativePath')
}

/** The file that a call names. */
export function getToolInputPath(input: ToolInput | null | undefined): string | null {
  const path = input?.path ?? input?.filePath ?? input?.file_path ?? input?.sourcePath
  return typeof path === 'string' && path !== '' ? path : null
}

/** The file that a write call is about. */
export function getWriteToolPath(input: ToolInput): string | undefined {
  return firstText(input, 'path', 'filePath', 'file_path')
}

export function isFinishedToolStatus(status: ToolState['status']): boolean {
  return status === 'completed' || status === 'error'
}

// ---- scripts

export function getScriptSource(input: ToolInput): string | undefined {
  return firstText(input, 'code')
}

export type ScriptCall = { tool: string; status?: string; input?: Record<string, unknown> }

/** The tools that a script called. */
export function getScriptCalls(metadata: ToolMetadata | undefined): ScriptCall[] {
  const calls = metadata?.calls
  if (!Array.isArray(calls)) return []
  return calls.filter((call): call is ScriptCall => isRecord(call) && typeof call.tool === 'string')
}

/** Tells that the script's output was cut, and where all of it lies. Null when it is whole. */
export function getScriptOutputTruncation(metadata: ToolMetadata | undefined): { outputPath?: string } | null {
  const truncated = metadata?.truncated
  if (!isRecord(truncated)) return null
  const outputPath = firstText(truncated, 'outputPath')
  return outputPath ? { outputPath } : {}
}

// ---- work that goes on while the agent does something else

/** The shell that a call has left running in the background. */
export function getBackgroundShellId(part: ToolPart): string | undefined {
  return readBackgroundShellId(metadataOf(part))
}

export function readBackgroundShellId(metadata: ToolMetadata | undefined): string | undefined {
  return metadata?.background === true ? firstText(metadata, 'shellID') : undefined
}

/** The session of a subagent that works in the background. */
export function getBackgroundSubagentSessionId(part: ToolPart): string | undefined {
  const metadata = metadataOf(part)
  return metadata?.background === true ? getSubagentChildSessionId(metadata) : undefined
}

export function metadataOf({ state }: ToolPart): ToolMetadata | undefined {
  return 'metadata' in state ? state.metadata : undefined
}

export function getSubagentDescription(input: ToolInput): string | undefined {
  return firstText(input, 'description')
}

/** The session in which a subagent works. */
export function getSubagentChildSessionId(metadata: ToolMetadata | undefined): string | undefined {
  return firstText(metadata, 'sessionID', 'sessionId')
}

/** The first of these fields that holds a text which is not blank. */
export function firstText(fields: Record<string, unknown> | undefined, ...keys: string[]): string | undefined {
  for (const key of keys) {
    const value = fields?.[key]
    if (typeof value === 'string' && value.trim() !== '') return value
  }
  return undefined
}
