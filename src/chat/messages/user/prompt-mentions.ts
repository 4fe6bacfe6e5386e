import { agentMentionHref, attachmentMentionHref, skillMentionHref } from '../../../markdown/links/mention-links'
import { shortPath } from '../../../kit/editor/highlighting/mention-chips'
import { isAbsolutePath } from '../../../lib/paths'
import { findPrefixMentions } from '../../../lib/prompt/mentions'
import type { AgentMention } from '../message-parts'

// What a prompt names is shown as chips and links: skills, the agent it was addressed to, and its attachments.

export type PromptMention = { kind: 'skill' | 'agent' | 'attachment'; name: string; start: number; end: number }

export type KnownMentions = { skills?: ReadonlySet<string>; agent?: AgentMention; attachments: readonly string[] }

/** In the order of the text; of two that overlap, the first or the longer. */
export function findPromptMentions(text: string, { skills = new Set(), agent, attachments }: KnownMentions): PromptMention[] {
  const found: PromptMention[] = [
    ...findPrefixMentions(text, '$', skills).map((range) => ({ ...range, kind: 'skill' as const })),
    ...(agent ? findAgent(text, agent) : []),
    ...[...new Set(attachments)].flatMap((name) => findAttachment(text, name)),
  ]
  const mentions: PromptMention[] = []
  for (const mention of found.sort((one, other) => one.start - other.start || other.end - one.end)) {
    if (mention.start >= (mentions.at(-1)?.end ?? 0)) mentions.push(mention)
  }
  return mentions
}

function findAgent(text: string, { name, token }: AgentMention): PromptMention[] {
  const start = text.indexOf(token)
  return start < 0 ? [] : [{ kind: 'agent', name, start, end: start + token.length }]
}

/**
 * The whole name: in brackets, behind an "@" with the rest of its path, or by itself. That of a folder may end in a slash. One that is
 * named from the root is another project's, and says which.
 */
function findAttachment(text: string, name: string): PromptMention[] {
  if (!name.trim() || !text.includes(name)) return []
  const written = name.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')
  const pattern = new RegExp(String.raw`\[${written}\](?!\()|(?<![\w./@-])(?:@(?:[^\s@]*/)?)?${written}/?(?![\w/-]|\.\w)`, 'g')
  return findAll(text, pattern).map(({ start, end }) => {
    const path = text.slice(start + 1, end)
    return { kind: 'attachment', name: isAbsolutePath(path) ? shortPath(path) : name, start, end }
  })
}

function findAll(text: string, pattern: RegExp): { start: number; end: number }[] {
  return Array.from(text.matchAll(pattern), ({ 0: match, index }) => ({ start: index, end: index + match.length }))
}

/** Code and links, in which markdown would show another link as it is written. */
const verbatim = /^ {0,3}(`{3,}|~{3,})[^]*?(?:^ {0,3}\1[`~]*[ \t]*$|(?![^]))|(`+)[^`\n]+\2|\[[^\]\n]*\]\([^)\n]*\)/gm

/** The text with its mentions as the links of which the markdown renderer makes chips. */
export function linkPromptMentions(text: string, known: KnownMentions, iconIdOf: (filename: string) => string): string {
  const mentions = findPromptMentions(text, known)
  const kept = mentions.length > 0 ? findAll(text, verbatim) : []
  const attachment = (filename: string) => attachmentMentionHref({ filename, iconId: iconIdOf(filename) })
  const hrefs = { skill: skillMentionHref, agent: agentMentionHref, attachment }
  return mentions.reduceRight((source, { kind, name, start, end }) => {
    if (kept.some((range) => start < range.end && end > range.start)) return source
    const label = (kind === 'agent' ? text.slice(start, end) : name).replace(/[\\`*_[\]<>$~]/g, '\\$&')
    return `${source.slice(0, start)}[${label}](${hrefs[kind](name)})${source.slice(end)}`
  }, text)
}
