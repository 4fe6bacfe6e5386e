import { isRecord } from '../host-globals'
import type { ToolMetadata } from './records'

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

export type ScriptCall = { tool: string; status?: string; input?: Record<string, unknown> }

/** The tools that a script called. */
export function getScriptCalls(metadata: ToolMetadata | undefined): ScriptCall[] {
  const calls = metadata?.calls
  if (!Array.isArray(calls)) return []
  return calls.filter((call): call is ScriptCall => isRecord(call) && typeof call.tool === 'string')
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
