import { isPathWithin, resolvePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { findCommentedLines } from './commented-lines'

/** In milliseconds. A message doesn't wait longer for better numbers. */
const longestWait = 1_000

/**
 * The lines of comments on files as these are on the disk. They may have been changed while no view showed them, and nobody
 * followed the lines. `isOutdated`: they are not there any more. Never rejects.
 */
export async function updateCommentedLines(drafts: readonly InlineCommentDraft[], directory: string): Promise<(InlineCommentDraft & { isOutdated?: boolean })[]> {
  const texts = new Map<string, Promise<readonly string[] | null>>()
  const readLines = (path: string) => {
    if (!texts.has(path)) texts.set(path, readLinesOnDisk(path, directory))
    return texts.get(path)!
  }
  return Promise.all(drafts.map(async (draft) => {
    if ((draft.source !== 'diff' && draft.source !== 'file') || draft.side === 'original') return draft
    const lines = await readLines(resolvePath(directory, draft.fileLabel))
    if (!lines) return draft
    const found = findCommentedLines([{ start: 1, lines }], draft)
    return found ? { ...draft, startLine: found.start, endLine: found.end } : { ...draft, isOutdated: true }
  }))
}

async function readLinesOnDisk(path: string, directory: string): Promise<readonly string[] | null> {
  if (!isPathWithin(path, directory)) return null
  const late = new Promise<null>((resolve) => setTimeout(() => resolve(null), longestWait))
  const reading = getRuntimeApis()?.files?.readFile?.(path, { directory, optional: true }).then(({ content }) => content.split(/\r?\n/), () => null)
  return Promise.race([late, reading ?? null])
}
