import type { Language } from '@codemirror/language'
import { highlightTree, tagHighlighter, tags } from '@lezer/highlight'
import { fenceLanguageForName } from './fence-languages'
import type { HighlightRange } from './highlight-ranges'
import { closesFence, openingFence } from './markdown-ranges'

/** In characters. The block that is being edited is parsed anew with every key. */
const tokenisingLimit = 6000
const blockPriority = 71
const tokenPriority = 72

const highlighter = tagHighlighter(
  Object.entries({
    comment: [tags.comment, tags.meta],
    keyword: [tags.keyword, tags.tagName, tags.heading],
    string: [tags.string, tags.regexp, tags.url],
    number: [tags.number, tags.bool, tags.null, tags.atom],
    function: [tags.function(tags.variableName), tags.function(tags.propertyName), tags.standard(tags.variableName), tags.attributeName],
    type: [tags.typeName, tags.className, tags.namespace],
    operator: [tags.operator],
  }).map(([name, tag]) => ({ tag, class: `mv-prompt-fence mv-prompt-${name}` })),
)

type Token = { from: number; to: number; className: string }
type Tokenised = { language: Language; tokens: Token[] }

/** By their text, the blocks of the last scan: typing beside them parses nothing. */
let known = new Map<string, Tokenised>()

/** Syntax colours for the fenced code whose language is there. */
export function highlightCodeFences(text: string): HighlightRange[] {
  const ranges: HighlightRange[] = []
  const seen = new Map<string, Tokenised>()
  for (const { word, start, content } of findFencedBlocks(text)) {
    const language = content.trim() ? fenceLanguageForName(word) : null
    if (!language) continue
    ranges.push({
      start,
      end: start + content.length,
      style: 'codeFence',
      className: 'mv-prompt-fence mv-prompt-syntax',
      priority: blockPriority,
    })
    if (content.length > tokenisingLimit) continue
    const before = known.get(content)
    const block = before?.language === language ? before : { language, tokens: tokenise(content, language) }
    seen.set(content, block)
    for (const { from, to, className } of block.tokens) {
      ranges.push({ start: start + from, end: start + to, style: 'codeFence', className, priority: tokenPriority })
    }
  }
  known = seen
  return ranges
}

/** A stretch of whole lines, grown so that it cuts no fenced block: then it reads by itself as it does within the text. */
export function widenToFences(text: string, { from, to }: { from: number; to: number }): { from: number; to: number } {
  for (const { opening, end } of findFencedBlocks(text)) {
    if (opening > to) break
    if (end >= from) [from, to] = [Math.min(from, opening), Math.max(to, end)]
  }
  return { from, to }
}

/** `opening` and `end` include the fences; `start` is that of the content. */
function* findFencedBlocks(text: string) {
  if (!text.includes('```') && !text.includes('~~~')) return
  const lines = text.split('\n')
  let offset = 0
  for (let index = 0; index < lines.length; index += 1) {
    const [fence, opening] = [openingFence(lines[index]!), offset]
    offset += lines[index]!.length + 1
    if (!fence) continue
    const [first, start] = [index + 1, offset]
    for (index = first; index < lines.length; index += 1) {
      offset += lines[index]!.length + 1
      if (closesFence(lines[index]!, fence)) break
    }
    yield { word: fence.language, opening, start, end: offset - 1, content: lines.slice(first, index).join('\n') }
  }
}

function tokenise(content: string, language: Language): Token[] {
  const tokens: Token[] = []
  try {
    highlightTree(language.parser.parse(content), highlighter, (from, to, className) => tokens.push({ from, to, className }))
    return tokens
  } catch {
    return []
  }
}
