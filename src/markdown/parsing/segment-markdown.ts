import { Lexer, type Token, type Tokens } from 'marked'
import { createMarkdownParser } from './markdown-parser'
import { digestText, extendDigest, type TextDigest } from '../text-digest'

// Cuts a text into its top-level blocks. Each is rendered by itself, so that an answer that grows changes only at its end.

/** A fenced code block whose closing line has not come. */
export type OpenFence = { char: string; size: number; lines: number }

export type MarkdownSegment = {
  /** Where its text lies in the whole one; `end` is the first character behind it. */
  start: number
  end: number
  fence?: OpenFence
  /** The links it defines for the whole text, by their names. */
  links?: ReadonlyMap<string, string>
  /** Of its text without the line breaks behind it; that of an open fence has them and grows with it. */
  fingerprint: TextDigest
}

export type MarkdownSegmentation =
  | { text: string; kind: 'whole'; plainText: boolean }
  | { text: string; kind: 'blocks'; segments: readonly MarkdownSegment[] }

/** How many characters were read to find blocks: a growing answer must not be read from its beginning each time. */
export const segmentationCounters = { lexedChars: 0 }

const blockRules = createMarkdownParser().defaults
export const typedRules = createMarkdownParser('label', 'typed').defaults

/** `earlier` are the blocks before `start`. Null: read from there, the text can't be cut, and only a look at all of it will tell. */
export function segmentMarkdown(
  text: string,
  start = 0,
  earlier: readonly MarkdownSegment[] = [],
  rules = blockRules,
): MarkdownSegmentation | null {
  const whole = (plainText: boolean): MarkdownSegmentation | null => (start === 0 ? { text, kind: 'whole', plainText } : null)
  // The parser needs many seconds for such lists, and nobody can read them.
  if (isNestedTooDeeply(text)) return whole(true)
  const lexer = new Lexer(rules)
  try {
    segmentationCounters.lexedChars += text.length - start
    lexer.blockTokens(text.slice(start), lexer.tokens)
  } catch {
    return whole(true)
  }
  const hasLinks = Object.keys(lexer.tokens.links).length > 0
  const segments = [...earlier]
  let offset = start
  let isCode = false
  for (const token of lexer.tokens) {
    const { type, raw } = token
    const end = offset + raw.length
    if (type !== 'space') {
      const links = hasLinks ? collectLinks([token]) : null
      let from = offset
      for (const piece of type === 'paragraph' ? cutParagraph(raw) : [raw]) {
        segments.push({
          start: from,
          end: from + piece.length,
          ...(links?.size && { links }),
          fingerprint: digestText(piece.replace(/\n+$/, '')),
        })
        from += piece.length
      }
      isCode = type === 'code'
    }
    offset = end
  }
  if (offset !== text.length || segments.length === 0) return whole(false)

  const last = segments.at(-1)
  const block = last && isCode && last.end === text.length ? text.slice(last.start) : ''
  const fence = findOpenFence(block)
  if (last && fence) segments[segments.length - 1] = { ...last, fence, fingerprint: digestText(block) }
  return { text, kind: 'blocks', segments }
}

/** `text` begins with the text of `previous`. Null: it must be cut from scratch. */
export function extendSegmentation(previous: MarkdownSegmentation, text: string): MarkdownSegmentation | null {
  if (previous.kind === 'whole') return null
  const { segments } = previous
  const last = segments.at(-1)
  const tailStart = previous.text.lastIndexOf('\n') + 1
  if (last?.fence && tailStart > last.start && !closesFence(text.slice(tailStart), last.fence)) {
    return { text, kind: 'blocks', segments: [...segments.slice(0, -1), growFence(last, last.fence, text)] }
  }
  const kept = segments.slice(0, Math.max(0, segments.length - 2))
  return segmentMarkdown(text, segments[kept.length]?.start ?? 0, kept)
}

/** Browsers need a time that grows with the square of a paragraph's length to find the side on which it begins. */
const longestParagraph = 50_000

function cutParagraph(text: string): string[] {
  const pieces: string[] = []
  let rest = text
  while (rest.length > longestParagraph) {
    // Before a word: what begins with a mark could become something else than a paragraph.
    const [piece = ''] = /^[\s\S]*\s(?=\p{L})/u.exec(rest.slice(0, longestParagraph)) ?? [rest.slice(0, longestParagraph)]
    pieces.push(piece)
    rest = rest.slice(piece.length)
  }
  return [...pieces, rest]
}

const deepestItem = /^[ \t]{100,}(?:[-*+]|\d+[.)])[ \t]/m

function isNestedTooDeeply(text: string): boolean {
  if (!deepestItem.test(text)) return false
  // In code such lines mean nothing.
  return deepestItem.test(text.replace(/^ {0,3}(`{3,}|~{3,})[\s\S]*?(?:^ {0,3}\1|$(?![\s\S]))/gm, ''))
}

function growFence(segment: MarkdownSegment, fence: OpenFence, text: string): MarkdownSegment {
  const addition = text.slice(segment.end)
  return {
    start: segment.start,
    end: text.length,
    fence: { ...fence, lines: fence.lines + countLineBreaks(addition) },
    fingerprint: extendDigest(segment.fingerprint, addition),
  }
}

// ---- links that are defined apart from where they are used

/** Each as it could be written again. The first of a name counts. */
function collectLinks(tokens: readonly Token[], links = new Map<string, string>()): Map<string, string> {
  for (const token of tokens) {
    if (token.type === 'def') {
      const { tag, href, title } = token as Tokens.Def
      const written = `[${tag}]: <${escapeMarks(href)}>${title ? ` "${escapeMarks(title)}"` : ''}`
      if (!links.has(tag)) links.set(tag, written)
    } else
      collectLinks(
        [...('tokens' in token ? (token.tokens ?? []) : []), ...(token.type === 'list' ? (token as Tokens.List).items : [])],
        links,
      )
  }
  return links
}

function escapeMarks(text: string): string {
  return text.replace(/[<>"\\]/g, String.raw`\$&`)
}

const names = /\[((?:[^[\]\\]|\\.)+)\]/g

/** A block with the links that it takes from elsewhere, so that it can be rendered by itself. */
export function addUsedLinks(block: string, links: ReadonlyMap<string, string>): string {
  if (links.size === 0 || /^ {0,3}(?:```|~~~)/.test(block)) return block
  const used = new Set([...block.matchAll(names)].map(([, name = '']) => links.get(name.toLowerCase().replace(/\s+/g, ' '))))
  used.delete(undefined)
  return used.size === 0 ? block : [block, '', ...used].join('\n')
}

export function linksOf(segments: readonly MarkdownSegment[]): ReadonlyMap<string, string> {
  const all = new Map<string, string>()
  for (const { links } of segments) links?.forEach((link, name) => all.has(name) || all.set(name, link))
  return all
}

function findOpenFence(block: string): OpenFence | null {
  const [opening, marks = ''] = /^ {0,3}(`{3,}|~{3,})[^\n]*/.exec(block) ?? []
  if (!opening) return null
  const fence = { char: marks.charAt(0), size: marks.length, lines: countLineBreaks(block) }
  return closesFence(block.slice(opening.length), fence) ? null : fence
}

function closesFence(text: string, { char, size }: OpenFence): boolean {
  return new RegExp(`^ {0,3}\\${char}{${size},}[ \\t]*$`, 'm').test(text)
}

function countLineBreaks(text: string): number {
  let count = 0
  for (let index = text.indexOf('\n'); index !== -1; index = text.indexOf('\n', index + 1)) count += 1
  return count
}
