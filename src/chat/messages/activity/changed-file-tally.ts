/*
 * Adds up what tool calls have done to files, with one record for each file and totals for all.
 * Start with `createTally`, pass the calls to `tallyCall` in the order they ran, and call
 * `settleTally` once at the end. Until then the numbers are plain sums, so a line added and later
 * removed counts twice; settling replaces them with the net change where every patch is known.
 * Whatever can't be counted clears `hasCompleteDiff`, which is never set back.
 */
import { isRecord } from '../../../lib/is-record'
import { isAbsolutePath, normalizePath, pathComparisonKey, resolvePath } from '../../../lib/paths'
import { isPatchTool } from '../../../lib/tool-names'
import type { ToolInput, ToolMetadata } from '../../../runtime/opencode/records'
import {
  firstText,
  getToolMetadataFiles,
  getWriteToolPath,
  type ToolFileEntry,
} from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { countPatchLines, type LineCounts } from './count-patch-lines'
import { countNetChanges } from './net-changes'

/**
 * `patches` holds one entry for each counted change, oldest first, with an empty string where the
 * text is unknown.
 */
type FileRecord = LineCounts & { path: string; complete: boolean; patches: string[]; isMoved?: true }

/** What a number of calls have done to files, each file once. */
export type ChangedFileTally = LineCounts & {
  /**
   * Keyed by `pathComparisonKey`, so different spellings of a path meet in one record; `path`
   * keeps the first spelling until a move renames it.
   */
  files: Map<string, FileRecord>
  /** Every change could be counted. */
  hasCompleteDiff: boolean
}

export function createTally(): ChangedFileTally {
  return { files: new Map(), additions: 0, deletions: 0, hasCompleteDiff: true }
}

export function tallyCall(tally: ChangedFileTally, tool: string, input: ToolInput, metadata: ToolMetadata = {}): void {
  const listed = getToolMetadataFiles(metadata)
  // Fewer readable entries than listed files means that some change is missing from the sums.
  if (Array.isArray(metadata.files) && metadata.files.length > listed.length) tally.hasCompleteDiff = false
  // Without a list there is still one entry, if need be an empty one, so that the path can come
  // from the input and the diff from the call itself.
  const entries: ToolFileEntry[] = listed.length > 0 ? listed : [isRecord(metadata.filediff) ? metadata.filediff : {}]
  const total = { additions: 0, deletions: 0 }
  const touched = new Set<string>()
  const uncounted: FileRecord[] = []

  for (const entry of entries) {
    const source = firstText(entry, 'file', 'filePath', 'relativePath') ?? (isPatchTool(tool) ? undefined : getWriteToolPath(input))
    const destination = firstText(entry, 'movePath')
    const path = canonicalPath(destination ?? source)
    if (!path) tally.hasCompleteDiff = false
    const key = pathComparisonKey(path)
    const counts = countEntry(entry)
    // An entry with zero lines still counts if it moves, adds or deletes a file: a new empty file
    // is a change.
    const isNoChange = counts?.additions === 0 && counts.deletions === 0 && !destination && !addsOrDeletesFile(entry)
    if (!path || touched.has(key) || isNoChange) continue
    touched.add(key)

    const record = tally.files.get(key) ?? { path, additions: 0, deletions: 0, complete: true, patches: [] }
    tally.files.set(key, record)
    if (destination && source) takeOverMovedFile(tally, record, pathComparisonKey(canonicalPath(source)), path)
    record.patches.push(
      firstText(entry, 'patch', 'diff') ?? (entries.length === 1 ? firstText(metadata, 'patch', 'diff') : undefined) ?? '',
    )
    if (counts) [record, total].forEach((sum) => addCounts(sum, counts))
    else uncounted.push(record)
  }

  // If an entry has no counts, the patch of the whole call is tried. It can be credited to a file
  // only when the call touched just one; with several, the totals still gain but those files lose
  // their own numbers.
  const ofCall = uncounted.length > 0 ? countPatchLines(firstText(metadata, 'patch', 'diff')) : undefined
  if (uncounted.length > 0 && !ofCall) tally.hasCompleteDiff = false
  for (const record of uncounted) {
    if (ofCall && touched.size === 1) addCounts(record, ofCall)
    else record.complete = false
  }
  // The patch of the call replaces the sum of its entries, as adding both would count lines twice.
  addCounts(tally, ofCall ?? total)
}

/**
 * Of files that were changed several times, only what is left of it counts, as wherever else their changes are shown. Without anything
 * left, as of a file that was made and deleted, it was not changed.
 */
export function settleTally(tally: ChangedFileTally): void {
  for (const [key, file] of tally.files) {
    // A single patch is net already, and with an unknown one in between nothing can be netted, so
    // the plain sums stay.
    if (!file.complete || file.patches.length < 2 || file.patches.includes('')) continue
    const net = countNetChanges(file.patches)
    // Corrects the totals by the difference: a file summed to 5 additions with a net of 4 adds -1.
    // This must come before the record itself is overwritten.
    addCounts(tally, { additions: net.additions - file.additions, deletions: net.deletions - file.deletions })
    Object.assign(file, net)
    if (net.additions + net.deletions === 0 && !file.isMoved) tally.files.delete(key)
  }
}

function canonicalPath(written: string | undefined): string {
  const path = normalizePath(written)
  if (!isAbsolutePath(path)) return path
  // The root is cut off first so that `..` can't climb above it: `//host/share/../../a` becomes
  // `//host/share/a`.
  const root = /^(?:[a-z]:\/|\/\/[^/]+\/[^/]+|\/)/i.exec(path)?.[0] ?? '/'
  const below = resolvePath('/', path.slice(root.length).replace(/^\/+/, ''))
  return normalizePath(root.replace(/\/$/, '') + below)
}

function countEntry(entry: ToolFileEntry): LineCounts | undefined {
  const { additions, deletions } = entry
  const told = typeof additions === 'number' && typeof deletions === 'number' ? { additions, deletions } : undefined
  // Lines counted from the patch win over the numbers the entry states, which serve only when
  // there is no countable patch.
  return countPatchLines(firstText(entry, 'patch', 'diff')) ?? told
}

function addsOrDeletesFile({ type, status }: ToolFileEntry): boolean {
  return type === 'add' || type === 'delete' || status === 'added' || status === 'deleted'
}

function takeOverMovedFile({ files }: ChangedFileTally, record: FileRecord, sourceKey: string, path: string): void {
  record.path = path
  record.isMoved = true
  const former = files.get(sourceKey)
  // Source and destination can share a key, as when only the spelling changes; going on would
  // delete the record and double its counts.
  if (!former || former === record) return
  files.delete(sourceKey)
  addCounts(record, former)
  record.complete &&= former.complete
  // The earlier patches go in front, because netting needs them in the order they were made.
  record.patches.unshift(...former.patches)
}

function addCounts(sum: LineCounts, { additions, deletions }: LineCounts): void {
  sum.additions += additions
  sum.deletions += deletions
}
