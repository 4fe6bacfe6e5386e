/*
 * Reduces the diagnostics in the metadata of a file-changing call to a short list of errors for
 * display. The metadata is untyped, so each level is checked before it is read, and entries of the
 * wrong shape are dropped. Null means that there is nothing to show, so a caller need not test for
 * an empty list.
 */
import { isRecord } from '../../../lib/is-record'
import { normalizePath, relativePath, resolvePath } from '../../../lib/paths'
import { isFileChangeTool } from '../../../lib/tool-names'
import type { ToolInput, ToolMetadata } from '../../../runtime/opencode/records'
import { getChangedFilePath } from '../../../kit/diffs/tool-changes'

/** Line and character count from 1. */
export type LspDiagnosticRow = { message: string; line: number; character: number }
export type ToolLspErrors = { displayPath: string; diagnostics: LspDiagnosticRow[]; remaining: number }

const mostErrors = 5

/** What the language server found wrong with the file after the call had changed it. */
export function getToolLspErrors(
  tool: string,
  input: ToolInput,
  metadata: ToolMetadata | undefined,
  directory: string,
): ToolLspErrors | null {
  // Other tools get the empty path, which the check below turns into null.
  const path = isFileChangeTool(tool) ? normalizePath(getChangedFilePath(tool, input, metadata)) : ''
  const byFile = metadata?.diagnostics
  if (!path || !isRecord(byFile)) return null
  // The keys may hold the path as the tool gave it or in its resolved form, so both are tried.
  const found = byFile[path] ?? byFile[resolvePath(directory, path)]
  const errors = Array.isArray(found) ? found.flatMap((value) => parseLspDiagnostic(value) ?? []) : []
  if (errors.length === 0) return null
  const diagnostics = errors.slice(0, mostErrors)
  // Eight errors give five rows and a `remaining` of 3.
  return { displayPath: relativePath(path, directory), diagnostics, remaining: errors.length - diagnostics.length }
}

/** Null for warnings and hints. */
function parseLspDiagnostic(value: unknown): LspDiagnosticRow | null {
  if (!isRecord(value) || typeof value.message !== 'string' || !value.message.trim()) return null
  // A severity that is missing or not a number counts as 1, an error; 2 and above are dropped.
  if ((wholeNumber(value.severity) ?? 1) !== 1) return null
  const start = isRecord(value.range) && isRecord(value.range.start) ? value.range.start : {}
  // The protocol counts places from 0: 11 becomes 12, and a missing or negative place becomes 1.
  const fromOne = (place: unknown) => Math.max(0, wholeNumber(place) ?? 0) + 1
  return { message: value.message.trim(), line: fromOne(start.line), character: fromOne(start.character) }
}

function wholeNumber(value: unknown): number | undefined {
  return typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : undefined
}
