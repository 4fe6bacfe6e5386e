/*
 * Words the lines of a comment for display, as one line, several lines or a passage, and marks
 * them as removed when they are on the original side.
 */
import type { Translate } from '../../i18n/translate'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'

export function formatCommentRange(
  { startLine, endLine, side }: Pick<InlineCommentDraft, 'startLine' | 'endLine' | 'side'>,
  t: Translate,
): string {
  // A passage whose lines nobody knows.
  if (startLine === 0) return t('inlineComment.range.passage')
  const lines =
    startLine === endLine
      ? t('inlineComment.range.line', { line: startLine })
      : t('inlineComment.range.lines', { start: startLine, end: endLine })
  return side === 'original' ? t('inlineComment.range.removed', { lines }) : lines
}
