/*
 * Reads from a tool call's metadata and input which files it changed, how many lines were added
 * and removed, which path to open and which patches to draw. The list of file entries in the
 * metadata comes first. The counts and the patch sections fall back on one patch for the whole
 * call, while the collected files come from the list alone. Nothing is kept between calls: each
 * result is computed from the arguments.
 */
import { relativePath } from '../../lib/paths'
import { isPatchTool } from '../../lib/tool-names'
import { readDiffLines } from '../../markdown/code/diff-lines'
import type { ToolInput, ToolMetadata } from '../../runtime/opencode/records'
import {
  firstText,
  getToolFileEntryPath,
  getToolMetadataFiles,
  getWriteToolPath,
  type ToolFileEntry,
} from '../../runtime/opencode/tool-calls/tool-call-readers'
import { buildToolDiffSections, normalizeHunkHeaders, type ToolDiffSection } from './patch-text'

// What a call did to files, read from its metadata.

export type DiffCounts = { added: number; removed: number }

/** Null when they are not known for all of its files. */
export function getToolDiffCounts(metadata: ToolMetadata | undefined): DiffCounts | null {
  const files = getToolMetadataFiles(metadata)
  if (files.length > 0) {
    if (files.some(({ additions, deletions }) => typeof additions !== 'number' || typeof deletions !== 'number')) return null
    const sum = (count: 'additions' | 'deletions') => files.reduce((total, file) => total + file[count]!, 0)
    return { added: sum('additions'), removed: sum('deletions') }
  }
  // Without a list the lines of the patch are counted, after its hunk headers have been brought in
  // line with its content.
  const lines = readDiffLines(normalizeHunkHeaders(firstText(metadata, 'patch', 'diff') ?? ''))
  const [added = 0, removed = 0] = ['added', 'removed'].map((wanted) => lines.filter(({ kind }) => kind === wanted).length)
  // A patch in which no line was added or removed gives null rather than two zeros, just like a
  // missing patch.
  return added + removed > 0 ? { added, removed } : null
}

export type ChangedFileEntry = { file: ToolFileEntry; path: string; name: string; added: number | null; removed: number | null }

export function collectChangedFiles(metadata: ToolMetadata | undefined, directory: string): ChangedFileEntry[] {
  const entries = new Map<string, ChangedFileEntry>()
  // A missing count leaves the sum alone: null, then 3, then nothing gives 3. So a sum may be
  // partial here, where getToolDiffCounts would answer null.
  const add = (sum: number | null, count: unknown) => (typeof count === 'number' ? (sum ?? 0) + count : sum)
  for (const file of getToolMetadataFiles(metadata)) {
    const path = relativePath(getToolFileEntryPath(file), directory)
    if (!path) continue
    const known = entries.get(path) ?? { file, path, name: path.split('/').at(-1) || path, added: null, removed: null }
    // Entries with the same path are merged. The first one decides the place in the list and the
    // `file` that is kept; later ones add only their counts.
    entries.set(path, { ...known, added: add(known.added, file.additions), removed: add(known.removed, file.deletions) })
  }
  return [...entries.values()]
}

export function isDeletedFile({ status, type }: ToolFileEntry): boolean {
  return status === 'deleted' || type === 'delete'
}

/** The file that a call changed; of several, the first that is still there. */
export function getChangedFilePath(tool: string, input: ToolInput, metadata: ToolMetadata | undefined): string | undefined {
  const listed = getToolMetadataFiles(metadata).find((file) => !isDeletedFile(file))
  const ofList = listed && getToolFileEntryPath(listed)
  const named = getWriteToolPath(input) ?? getWriteToolPath(metadata ?? {})
  // If all listed files are deleted, `ofList` is undefined and even a patch tool falls back on the
  // named path.
  return isPatchTool(tool) ? (ofList ?? named) : (named ?? ofList)
}

/** `path`: the file of a patch that names none. */
export function getToolDiffSections(metadata: ToolMetadata | undefined, directory: string, path = ''): ToolDiffSection[] {
  const toTitle = (file: string) => relativePath(file, directory)
  const ofFiles = getToolMetadataFiles(metadata).flatMap((file, index) => {
    const filePath = getToolFileEntryPath(file)
    // The index in the prefix keeps ids apart between entries: the second section of the third
    // entry is `file-2-1`.
    const sections = buildToolDiffSections(firstText(file, 'patch', 'diff') ?? '', filePath ?? path, `file-${index}`, toTitle)
    // The entry knows the path better than the head of its patch, which may be quoted or from before a move.
    return filePath ? sections.map((section) => ({ ...section, filePath, title: toTitle(filePath) })) : sections
  })
  // Entries without a patch yield no sections, so the patch of the whole call is also used when
  // files are listed but none brings its own.
  return ofFiles.length > 0 ? ofFiles : buildToolDiffSections(firstText(metadata, 'patch', 'diff') ?? '', path, 'patch', toTitle)
}

/** A patch that adds all of the content. */
export function buildWriteDiff(path: string | undefined, content: string): string {
  // Only one line break at the end is dropped: "a\n" is one line, "a\n\n" is two. Empty content
  // still counts as one empty line, under `@@ -0,0 +1,1 @@`.
  const lines = content.replace(/\r?\n$/, '').split(/\r?\n/)
  return ['--- /dev/null', `+++ b/${path ?? 'new-file'}`, `@@ -0,0 +1,${lines.length} @@`, ...lines.map((line) => `+${line}`)].join('\n')
}
