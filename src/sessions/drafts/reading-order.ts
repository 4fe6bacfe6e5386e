import { compareNames } from '../../lib/compare-names'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'

const sourcesWithLines: ReadonlySet<InlineCommentDraft['source']> = new Set(['diff', 'file', 'plan', 'file-quote'])

/** Comments on files by file and line, however somebody went to and fro while writing them. All others stay where they are. */
export function inReadingOrder(drafts: readonly InlineCommentDraft[]): InlineCommentDraft[] {
  const hasLines = ({ source }: InlineCommentDraft) => sourcesWithLines.has(source)
  const sorted = drafts
    .filter(hasLines)
    .sort((one, other) => compareNames(one.fileLabel, other.fileLabel) || one.startLine - other.startLine || one.endLine - other.endLine)
  return drafts.map((draft) => (hasLines(draft) ? sorted.shift()! : draft))
}
