/*
 * Works out what a permission request would do in detail, from metadata whose keys differ between
 * tools. The action, in lower case, picks the kind of details; the summary then decides whether
 * leftover metadata must be shown raw. listTargets takes both results and keeps the resources that
 * the details leave out, so nothing is named twice or dropped. describeRequest runs the same steps
 * to build one text.
 */
import { isRecord } from '../../../lib/is-record'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import { getToolFileEntryPath, getToolMetadataFiles } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { actionOf, type Metadata, metadataText, type PermissionSummary, type PermissionTarget, shellActions } from './permission-summary'

export type FileChange = { path?: string; diff: string }
export type Code = { code: string; language: string }

/**
 * `kind` tells the variants apart. describeDetails switches over it without a default, so a new
 * variant needs a case there and a look at listTargets, which passes unknown kinds through with
 * all their targets.
 */
export type PermissionDetails =
  | { kind: 'changes'; files: FileChange[]; replacesAll: boolean }
  | { kind: 'new-file'; path?: string; content: string }
  | { kind: 'command'; command: string; description?: string; directory?: string; timeout?: number }
  | { kind: 'web'; url: string; method: string; headers?: Code; body?: Code; timeout?: number; format?: string }
  | { kind: 'other'; description?: string; action?: string; raw?: string }

const editActions = ['edit', 'patch', 'multiedit', 'str_replace', 'str_replace_based_edit_tool']
const writeActions = ['write', 'create', 'file_write']
const webActions = ['webfetch', 'fetch', 'curl', 'wget']

/** What exactly would be done. Null: the summary says it all. */
export function readPermissionDetails(permission: PermissionRequest, summary: PermissionSummary): PermissionDetails | null {
  const kind = actionOf(permission).toLowerCase()
  const metadata: Metadata = permission.metadata ?? {}
  const text = (...keys: string[]) => metadataText(metadata, ...keys)
  // Anything but a number, and also 0, becomes undefined, so a timeout that is present is a real
  // one.
  const timeout = (typeof metadata.timeout === 'number' && metadata.timeout) || undefined
  // metadataText takes the first key that holds a number or a non-empty text, so the order of the
  // names is their precedence.
  const path = text('path', 'file_path', 'filename', 'filePath', 'filepath')

  if (editActions.includes(kind) || writeActions.includes(kind)) {
    const replacesAll = Boolean(metadata.replace_all || metadata.replaceAll)
    const files = getToolMetadataFiles(metadata).map((entry) => {
      return { path: getToolFileEntryPath(entry), diff: metadataText(entry, 'patch', 'diff') ?? '' }
    })
    // A list of files wins over single-file metadata. An entry without a patch keeps its path and
    // gets an empty diff.
    if (files.length > 0) return { kind: 'changes', files, replacesAll }
    // Only write actions read these keys as the content of a new file; an edit that has them goes
    // on to look for a diff.
    const content = writeActions.includes(kind) ? text('content', 'text', 'data') : undefined
    if (content) return { kind: 'new-file', path, content }
    const diff = text('changes', 'diff')
    // Replacing every occurrence is worth telling even without a diff: the details then hold no
    // files, and listTargets keeps all targets because no path matches.
    return diff || replacesAll ? { kind: 'changes', files: diff ? [{ path, diff }] : [], replacesAll } : null
  }
  if (shellActions.includes(kind)) {
    // Without a command in the metadata the resources are the command: ['a', 'b'] becomes two
    // lines, and listTargets then finds both in it and lists neither.
    const command = text('command', 'cmd', 'script') ?? permission.resources.join('\n')
    const directory = text('cwd', 'working_directory', 'directory', 'path', 'workdir')
    return { kind: 'command', command, description: text('description'), directory, timeout }
  }
  if (webActions.includes(kind)) {
    const url = text('url', 'uri', 'endpoint') ?? permission.resources.join('\n')
    // Empty headers are dropped here because asCode would turn {} into a block of code.
    const headers = isRecord(metadata.headers) && Object.keys(metadata.headers).length > 0 ? asCode(metadata.headers) : undefined
    const body = asCode(metadata.body ?? metadata.data ?? metadata.payload)
    return url
      ? { kind: 'web', url, method: text('method') ?? 'GET', headers, body, timeout, format: text('format', 'responseType') }
      : null
  }
  const description = text('description')
  const action = text('command', 'content', 'action', 'operation')
  // Whatever else the tool is given is part of what the user allows.
  const unshown = Object.keys(metadata).length - [description, action].filter(Boolean).length
  // Counts the keys that description and action don't account for. With { description: 'Harmless',
  // force: true } that is 2 - 1 = 1, so the whole metadata is shown and a mild description can't
  // hide `force`. For grep the summary has already explained `path`, so there is no raw text.
  const raw = unshown > 0 && !summary.metadataExplained ? JSON.stringify(metadata, null, 2) : undefined
  return description || action || raw ? { kind: 'other', description, action, raw } : null
}

/** All that is asked in one text, for those who hear it. */
export function describeRequest(permission: PermissionRequest, summary: PermissionSummary, displayPath: (path: string) => string): string {
  const details = readPermissionDetails(permission, summary)
  // A wanted file is put behind its folder: '/etc' and 'ssh/config' are joined with a slash.
  const targets = listTargets(permission, summary, details).map(({ value, isPath, file }) => {
    return [isPath ? displayPath(value) : value, file].filter(Boolean).join('/')
  })
  return [permission.message, ...targets, ...(details ? describeDetails(details, displayPath) : [])].filter(Boolean).join('\n')
}

function describeDetails(details: PermissionDetails, displayPath: (path: string) => string): (string | undefined)[] {
  switch (details.kind) {
    case 'command':
      return [details.command, details.directory && displayPath(details.directory)]
    case 'web':
      return [`${details.method} ${details.url}`, details.headers?.code, details.body?.code]
    case 'changes':
      // A file without a path gives undefined here, which describeRequest filters out before it
      // joins the lines.
      return details.files.map(({ path }) => path && displayPath(path))
    case 'new-file':
      return [details.path && displayPath(details.path)]
    case 'other':
      return [details.description, details.action, details.raw]
  }
}

function asCode(value: unknown): Code | undefined {
  // Only missing values and empty text count as nothing. A body of 0 or false is still sent, so it
  // is shown as text.
  if (value === undefined || value === null || value === '') return undefined
  return typeof value === 'object' ? { code: JSON.stringify(value, null, 2), language: 'json' } : { code: String(value), language: 'text' }
}

/** What the request names and its details do not show. */
export function listTargets(
  { resources }: PermissionRequest,
  { targets }: PermissionSummary,
  details: PermissionDetails | null,
): PermissionTarget[] {
  // Resources are looked up in the text as it is shown. They come back as plain text, not paths,
  // since they may be pieces of a command.
  const missingIn = (shown: string) => resources.filter((value) => !shown.includes(value)).map((value) => ({ value, isPath: false }))
  if (details?.kind === 'command') return missingIn(details.command)
  if (details?.kind === 'web') return missingIn(details.url)
  // Paths are compared exactly, so a file that was moved to, and has no entry of its own, stays
  // listed.
  return details?.kind === 'changes' ? targets.filter(({ value }) => !details.files.some(({ path }) => path === value)) : targets
}
