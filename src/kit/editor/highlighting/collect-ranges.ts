import type { ComposerLanguageContext } from '../editor-types'
import { classifyAtMentions, findAttachmentReferences, findPrefixMentions } from '../../../lib/prompt/mentions'
import { highlightCodeFences } from './fence-ranges'
import type { HighlightRange, HighlightStyle } from './highlight-ranges'
import { computeMarkdownRanges } from './markdown-ranges'

/** Everything that is styled in a prompt. Of two ranges with the same priority the earlier one shows. */
export function collectHighlightRanges(text: string, context: ComposerLanguageContext): HighlightRange[] {
  if (!text || context.inputMode === 'shell') return []
  const as =
    (style: HighlightStyle) =>
    ({ start, end }: { start: number; end: number }) => ({ start, end, style })
  return [
    ...computeMarkdownRanges(text),
    ...highlightCodeFences(text),
    ...classifyAtMentions(text, context).map((mention) => as(mention.kind === 'agent' ? 'mentionAgent' : 'mentionFile')(mention)),
    ...findAddresses(text).map(as('address')),
    ...findPrefixMentions(text, '/', context.knownSlashNames).map(as('mentionCommand')),
    ...(context.knownSkillNames ? findPrefixMentions(text, '$', context.knownSkillNames).map(as('mentionCommand')) : []),
    ...findPrefixMentions(text, '#', context.knownSnippetTriggers).map(as('mentionSnippet')),
    ...findAttachmentReferences(text, context.attachmentFilenames).map(as('mentionFile')),
  ]
}

/** In a longer text only what is in sight is looked at: the full editor does that. */
const longestPlainText = 5_000

/** Whether the full editor would show more than a plain field. */
export function isStyled(text: string, context: ComposerLanguageContext | undefined): boolean {
  return text.length > longestPlainText || (context !== undefined && collectHighlightRanges(text, context).length > 0)
}

function findAddresses(text: string): { start: number; end: number }[] {
  const addresses = text.matchAll(/https?:\/\/[^\s<>()]*[\w/]/g)
  return Array.from(addresses, ({ 0: address, index }) => ({ start: index, end: index + address.length }))
}
