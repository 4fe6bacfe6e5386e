/*
 * Condenses a tool call into one typed line, choosing by the normalized tool name which fields of
 * input or metadata to show. Text is read through `firstText`, so a blank or non-string value
 * falls through to the next key. The helpers turn absence into null, which lets `??` chain one
 * source after another until a summary is found or null is left. Plans are recognized by the form
 * of the input instead of the tool's name. Nothing is kept between calls.
 */
import { isRecord } from '../../../lib/is-record'
import { normalizeToolName } from '../../../lib/tool-names'
import type { ToolMetadata } from '../records'
import { firstText, getScriptCalls, getToolFileEntryPath, getToolMetadataFiles } from './tool-call-readers'

/** What a tool call worked on, in one line. */
export type ToolCallSummary =
  | { kind: 'path'; value: string }
  | { kind: 'text'; value: string }
  | { kind: 'questions'; count: number }
  /** How far a plan is, and what is being done for it. */
  | { kind: 'tasks'; done: number; count: number; current?: string }
  | { kind: 'files'; count: number; files: string[] }
  /** `overflow` counts the calls that are not listed. */
  | { kind: 'tools'; calls: { name: string; count: number }[]; overflow: number }

/**
 * In UTF-16 units. The ellipsis comes on top, so a cut line is 121 long.
 */
const longestCommand = 120
const listedScriptTools = 3

/**
 * The order is the priority: `path` wins when several are filled.
 */
const pathKeys = ['path', 'filePath', 'file_path']

/** Null when the call names nothing that would tell the reader more than the tool's name. */
export function summarizeToolCall(tool: string, input: unknown, metadata?: ToolMetadata): ToolCallSummary | null {
  // Input of another form reads as empty, so metadata can still give a summary.
  const fields = isRecord(input) ? input : {}
  const text = (...keys: string[]) => asText(firstText(fields, ...keys))
  switch (normalizeToolName(tool)) {
    case 'shell':
      return asText(firstLine(firstText(fields, 'command')))
    case 'execute':
      // While the metadata lists no calls this is null, and the first line of the code stands in.
      return summarizeScript(metadata) ?? asText(firstLine(firstText(fields, 'code')))
    case 'subagent':
      return text('description', 'agent')
    case 'patch':
      // With no changed files `asPath(undefined)` gives null, which passes the question on to the
      // patch text.
      return summarizeFiles(changedPaths(metadata)) ?? summarizeFiles(patchedPaths(fields))
    case 'edit':
    case 'write':
    case 'read':
      // The input wins. Of several changed files only the first is named.
      return asPath(firstText(fields, ...pathKeys) ?? changedPaths(metadata)[0])
    case 'grep':
    case 'glob':
      return text('pattern')
    case 'webfetch':
      return text('url')
    case 'websearch':
    case 'codesearch':
      return text('query')
    case 'skill':
      return asText(firstText(metadata, 'name') ?? firstText(fields, 'name', 'id'))
    case 'session_rename':
      return text('title')
    case 'session_move':
      return asPath(firstText(fields, 'directory'))
    case 'models':
      return text('search', 'provider')
    case 'question':
      return countQuestions(fields.questions)
    case 'morvalen':
    case 'morvalen_web':
    case 'morvalen_memory':
    case 'morvalen_knowledge':
    case 'morvalen_notify':
    case 'morvalen_render':
      return text('title', 'url', 'path', 'text', 'action')
    default:
      // A valid plan wins even when all its tasks are cancelled; it then counts 0 of 0.
      return summarizeTasks(readTasks(input)) ?? text('description') ?? asPath(firstText(fields, ...pathKeys))
  }
}

export type TaskStatus = 'pending' | 'in_progress' | 'completed' | 'cancelled'
export type Task = { content: string; status: TaskStatus }

/**
 * Typed as unknown so that `includes` takes a value of any type, while `satisfies` still checks
 * the entries.
 */
const taskStatuses: readonly unknown[] = ['pending', 'in_progress', 'completed', 'cancelled'] satisfies TaskStatus[]

/** The plan that a call writes down, whatever its tool is called. Null for other calls. */
export function readTasks(input: unknown): Task[] | null {
  const list = isRecord(input) ? input.todos : null
  const isTask = (item: unknown): item is Task => isRecord(item) && typeof item.content === 'string' && taskStatuses.includes(item.status)
  // One malformed item rejects the whole list, and so does an empty one.
  return Array.isArray(list) && list.length > 0 && list.every(isTask) ? list : null
}

function summarizeTasks(tasks: Task[] | null): ToolCallSummary | null {
  if (!tasks) return null
  // Cancelled tasks leave both numbers: one completed, one cancelled, one in progress and one
  // pending give 1 of 3.
  const wanted = tasks.filter(({ status }) => status !== 'cancelled')
  const current = wanted.find(({ status }) => status === 'in_progress')?.content
  return { kind: 'tasks', done: wanted.filter(({ status }) => status === 'completed').length, count: wanted.length, current }
}

function countQuestions(questions: unknown): ToolCallSummary | null {
  return Array.isArray(questions) && questions.length > 0 ? { kind: 'questions', count: questions.length } : null
}

function asText(value: string | undefined): ToolCallSummary | null {
  return value ? { kind: 'text', value } : null
}

function asPath(value: string | undefined): ToolCallSummary | null {
  return value ? { kind: 'path', value } : null
}

function firstLine(text: string | undefined): string | undefined {
  // Trimming comes before the split, or a leading blank line would be taken as the first one.
  const line = text?.trim().split('\n', 1)[0]?.trimEnd()
  return line && line.length > longestCommand ? `${line.slice(0, longestCommand)}…` : line
}

function changedPaths(metadata: ToolMetadata | undefined): string[] {
  // An entry without a path yields an empty array, which `flatMap` drops.
  return getToolMetadataFiles(metadata).flatMap((entry) => getToolFileEntryPath(entry) ?? [])
}

/** The files that a patch says it will change, before it has. */
function patchedPaths(input: Record<string, unknown>): string[] {
  const patch = firstText(input, 'patchText', 'patch_text', 'patch') ?? ''
  // Takes both kinds of header: `*** Update File: a.ts` and `+++ b/a.ts` each give `a.ts`. The
  // lookahead skips `/dev/null`, which stands for no file.
  const paths = [...patch.matchAll(/^(?:\*\*\* (?:Add|Update|Delete) File: |\+\+\+ (?:b\/)?(?!\/dev\/null))(.+)$/gm)]
  // A file with several headers counts once, in the place of its first. Without headers the path
  // field is used, and `flat` makes a missing one an empty list.
  return paths.length > 0 ? [...new Set(paths.map(([, path = '']) => path.trim()))] : [firstText(input, ...pathKeys) ?? []].flat()
}

function summarizeFiles(files: string[]): ToolCallSummary | null {
  return files.length > 1 ? { kind: 'files', count: files.length, files } : asPath(files[0])
}

function summarizeScript(metadata: ToolMetadata | undefined): ToolCallSummary | null {
  const counts = new Map<string, number>()
  // A Map keeps insertion order, so tools are listed by their first call and not by how often they
  // ran.
  for (const { tool } of getScriptCalls(metadata)) counts.set(tool, (counts.get(tool) ?? 0) + 1)
  if (counts.size === 0) return null
  const calls = [...counts].map(([name, count]) => ({ name, count }))
  // Sums calls, not tools: read 4, edit 2, shell 1, grep 3 and glob 1 list the first three and
  // leave an overflow of 4.
  const overflow = calls.slice(listedScriptTools).reduce((sum, { count }) => sum + count, 0)
  return { kind: 'tools', calls: calls.slice(0, listedScriptTools), overflow }
}
