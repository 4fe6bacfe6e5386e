import { isSecretPath } from '../secret-files'
import { acceptedAttachmentExtensions, attachmentExtension } from './attachment-types'

// The notation of prompts: "@" agents and files, "/" commands, "$" skills, "#" snippets, "[name]" attachments.

export type NamedRange = { start: number; end: number; name: string }
export type AtMention = NamedRange & { raw: string }
export type ClassifiedMention = AtMention & { kind: 'agent' | 'file' }

/** Chinese and Japanese put no space before a mention. */
const boundary = /[\s([{"'“‘«,;，。、：；！？（「\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}]/u

/** Whether a mention may begin at this position: not in the middle of a word or an address. */
export function isMentionBoundary(text: string, position: number): boolean {
  return position === 0 || boundary.test(text.charAt(position - 1))
}

const longestName = 1024
const closingMarks = new Set('.,;:!?)]}"\'`*>”’»，。、：；！？）」،؟')

/** `knownNames` may hold spaces, and may end in what is otherwise taken for the sentence's punctuation. */
function findAtMentions(text: string, knownNames: Iterable<string> = []): AtMention[] {
  if (!text.includes('@')) return []
  const known = new Set(knownNames)
  const spaced = [...known].filter((name) => /\s/.test(name)).sort((one, other) => other.length - one.length)
  const mentions: AtMention[] = []
  for (let start = text.indexOf('@'); start >= 0; start = text.indexOf('@', Math.max(start + 1, mentions.at(-1)?.end ?? 0))) {
    if (!isMentionBoundary(text, start)) continue
    const token = /^\S*/.exec(text.slice(start + 1, start + 1 + longestName))?.[0] ?? ''
    const whole = spaced.find((name) => text.startsWith(name, start + 1))
    let name = whole ?? token
    while (name && !known.has(name) && closingMarks.has(name.slice(-1))) name = name.slice(0, -1)
    if (name) mentions.push({ start, end: start + 1 + name.length, raw: `@${whole ?? token}`, name })
  }
  return mentions
}

type KnownMentions = {
  knownAgentNames: ReadonlySet<string>
  /** Paths that were picked from the list or dropped in. */
  confirmedMentions: ReadonlySet<string>
}

/** Leaves out what names neither: people, packages, decorators. */
export function classifyAtMentions(text: string, { knownAgentNames, confirmedMentions }: KnownMentions): ClassifiedMention[] {
  if (!text.includes('@')) return []
  const agents = new Set([...knownAgentNames].map((name) => name.toLowerCase()))
  return findAtMentions(text, [...knownAgentNames, ...confirmedMentions]).flatMap((mention): ClassifiedMention[] => {
    if (agents.has(mention.name.toLowerCase())) return [{ ...mention, kind: 'agent' }]
    return confirmedMentions.has(mention.name) || looksLikeFile(mention.name) ? [{ ...mention, kind: 'file' }] : []
  })
}

/** Or like a folder: its path ends in a slash. A file with keys is one only when it was picked: pasted texts name some, too. */
function looksLikeFile(name: string): boolean {
  if (name.includes('://') || isSecretPath(name)) return false
  return /[^/]\/$/.test(name) || acceptedAttachmentExtensions.includes(attachmentExtension(name))
}

const prefixPatterns = {
  '/': /\/([\p{L}\p{N}_][\p{L}\p{N}_:/-]*)/gu,
  $: /\$([\p{L}\p{N}_][\p{L}\p{N}_-]*)/gu,
  '#': /#([\p{L}\p{N}_][\p{L}\p{N}_-]*)/gu,
}

/** The mentions whose name is among `names`. Snippets are compared in lower case. */
export function findPrefixMentions(text: string, prefix: keyof typeof prefixPatterns, names: ReadonlySet<string>): NamedRange[] {
  if (names.size === 0 || !text.includes(prefix)) return []
  const mentions: NamedRange[] = []
  for (const { 0: raw, 1: name = '', index: start } of text.matchAll(prefixPatterns[prefix])) {
    const isKnown = names.has(prefix === '#' ? name.toLowerCase() : name)
    if (isKnown && isMentionBoundary(text, start)) mentions.push({ start, end: start + raw.length, name })
  }
  return mentions
}

export const isCited = (text: string, filename: string) => findAttachmentReferences(text, [filename]).length > 0

/** In the order of the text. The label of a link is no reference. */
export function findAttachmentReferences(text: string, names: Iterable<string>): NamedRange[] {
  if (!text.includes('[')) return []
  const references: NamedRange[] = []
  for (const name of new Set(names)) {
    const cited = `[${name}]`
    for (let start = text.indexOf(cited); start >= 0; start = text.indexOf(cited, start + cited.length)) {
      const end = start + cited.length
      if (text[end] !== '(') references.push({ start, end, name: name.trim() })
    }
  }
  return references.sort((one, other) => one.start - other.start)
}
