import { Marked, type RendererObject, Tokenizer } from 'marked'
import { endAddress } from '../../lib/end-address'
import { disclosureExtension } from './disclosure-extension'
import { escapeHtml, escapeWrittenText } from './escape-html'
import { attribute, renderExternalLink, renderImageLabel, renderVideo } from '../images/image-label'
import { escapeBarsInCells, mathBlockExtension, mathInlineExtension } from './math-extension'
import { isExternalSource, isPlayableVideo } from '../images/media-sources'
import { agentDocsHref, parseAgentMentionHref, parseAttachmentMentionHref, parseSkillMentionHref } from '../links/mention-links'

/**
 * `label`: every image is its name. `local`: only those on the web are, the others show. `inline`: all of them show.
 */
export type ImageMode = 'label' | 'local' | 'inline'

/**
 * HTML in the text is shown as it is written, or takes effect as far as the sanitiser lets it. `typed`: marks within words, too, are
 * shown as they are written, for whoever types a message has names and sums in it more often than these.
 */
export type RawHtmlMode = 'escape' | 'typed' | 'sanitize'

/** How many links the parser is inside of: an image there can't be a link of its own. */
let linkDepth = 0

export function createMarkdownParser(imageMode: ImageMode = 'inline', rawHtml: RawHtmlMode = 'escape'): Marked {
  const parser = new Marked()
  parser.use({
    gfm: true,
    breaks: false,
    extensions: [mathBlockExtension, mathInlineExtension, disclosureExtension],
    renderer: createRenderer(imageMode, rawHtml),
    hooks: {
      emStrongMask: (text) => text.replace(tildeInRange, '-').replace(signInStrong, (sign) => 'x'.repeat(sign.length)),
    },
  })
  return parser.setOptions({ tokenizer: rawHtml === 'typed' ? new TypedTokenizer() : new BoundedTokenizer() })
}

/** "10~20", "0℃~-4℃", "(1)~(3)", "**May**~**June**" and "~$5–~$7" are ranges, where nothing struck through begins or ends. */
const tildeInRange = /(?<=[\p{L}\p{N}%\p{So}][*_$\p{Pe}\p{Pf}"']*)~(?=[*_$\p{Ps}\p{Pi}"'+−-]*[\p{L}\p{N}])|(?<=[\p{Pd}/:=→])~(?=[^\s~])/gu

/** A table and what follows it, up to a blank line. */
const tableStart = /^.*\n {0,3}(?=.*[|:])[|:-][|: \t-]*(?!.)(?:\n.+)*\n*/

/**
 * Where no blanks stand between words, bold text also ends behind a sign: "**注意：**请", "**API(필수)**를". A single asterisk there is
 * more often one of a formula.
 */
const signInStrong = /(?<!\*)(?:(?!\*)[\p{P}\p{S}](?=\*{2,3}\p{Lo})|[\u3001-\u303f\uff01-\uff65](?=\*{2,3}[\p{L}\p{N}]))/gu
const writtenWithoutBlanks = /\p{Lo}$/u
// Where patterns of paths stand in such a text, the next one seems to end what the first begins: "忽略**/dist和**/src".
const pathPatterns = /^\*\*([/.])[^*]*[^*\0-\x7f]\*\*\1(?=\.?\w|\*)/

/** How many characters of a text are looked through for the ends of its marks. */
const longestSearch = 2_000_000

/** From each mark that is never closed the parser looks through all of the rest. Where there are too many, those behind show as written. */
class BoundedTokenizer extends Tokenizer {
  readonly #searched = new WeakMap<object, number>()

  override emStrong(text: string, masked: string, before = '') {
    if (pathPatterns.test(text)) return { type: 'text', raw: '**', text: '**' } as never
    // A "_" within a name begins nothing.
    const mayOpen = /^\*+(?![\s*])/.test(text) || (/^_+(?![\s_])/.test(text) && !/[\p{L}\p{N}]/u.test(before))
    const isAfterWord = !text.startsWith('**') || !writtenWithoutBlanks.test(before)
    return this.#search(mayOpen, text, () => super.emStrong(text, masked, isAfterWord ? before : ''))
  }

  override del(text: string, masked: string, before = '') {
    if (masked.at(-text.length) !== '~') return undefined
    return this.#search(/^~+(?![\s~])/.test(text), text, () => super.del(text, masked, before))
  }

  override table(text: string) {
    const rows = tableStart.exec(text)?.[0] ?? ''
    const escaped = escapeBarsInCells(rows)
    const found = super.table(escaped === rows ? text : escaped)
    if (!found || escaped === rows) return found
    // The same lines, as they are written.
    const raw = linesOf(rows).slice(0, linesOf(found.raw).length).join('')
    return { ...found, raw: found.raw.endsWith('\n') ? raw : raw.replace(/\n$/, '') }
  }

  override url(text: string) {
    const found = super.url(text)
    const address = found && endAddress(found.raw)
    return address === found?.raw ? found : super.url(address!)
  }

  #search<Found extends { raw: string }>(mayOpen: boolean, text: string, find: () => Found | undefined): Found | undefined {
    if (!mayOpen) return find()
    const searched = this.#searchedSoFar() + text.length
    if (searched > longestSearch) return undefined
    this.#searched.set(this.lexer, searched)
    const found = find()
    // The search went no further than to its end.
    if (found) this.#searched.set(this.lexer, this.#searchedSoFar() - text.length + found.raw.length)
    return found
  }

  #searchedSoFar(): number {
    return this.#searched.get(this.lexer) ?? 0
  }
}

const linesOf = (text: string) => text.split(/(?<=\n)/)

/** Leaves "__init__.py", "2*3*4", "C:\_old\*.csv", "&nbsp;", "[error]: timeout" and the lines of pasted code as they are. */
class TypedTokenizer extends BoundedTokenizer {
  override def() {
    return undefined
  }

  /** Indentation alone makes no block: a function with empty lines in it would fall into pieces. */
  override code() {
    return undefined
  }

  override paragraph(text: string) {
    const found = super.paragraph(text)
    if (found) found.raw += findRestOfCode(found.raw, text)
    return this.#keepIndentation(found)
  }

  override text(text: string) {
    return this.#keepIndentation(super.text(text))
  }

  #keepIndentation<Found extends { raw: string; text: string }>(found: Found | undefined): Found | undefined {
    const queued = this.lexer.inlineQueue.at(-1)
    if (found && queued) found.text = queued.src = found.raw.trimEnd()
    return found
  }

  /** Several lines above a "---" are no heading, but a part of a YAML file or a log. */
  override lheading(text: string) {
    const found = super.lheading(text)
    return found?.text.includes('\n') ? ({ ...this.#keepIndentation(found), type: 'paragraph' } as never) : found
  }

  override codespan(text: string) {
    const found = super.codespan(text)
    if (found?.raw.includes('\n')) found.text = found.raw.replace(/^`+|`+$/g, '')
    return found
  }

  override inlineText(text: string) {
    const found = super.inlineText(text)
    return found && { ...found, text: escapeHtml(found.text), escaped: true }
  }

  override emStrong(text: string, masked: string, before = '') {
    return findAroundWords(text, before, () => super.emStrong(text, masked, before))
  }

  override del(text: string, masked: string, before = '') {
    return findAroundWords(text, before, () => super.del(text, masked, before))
  }

  /** The names in links to what a prompt mentions are escaped. */
  override escape(text: string) {
    return this.lexer.state.inLink ? super.escape(text) : undefined
  }

  /** All line breaks are in the text, and show. They are taken with the blanks before them, of which a pasted table has thousands. */
  override br(text: string) {
    const found = super.br(text)
    return found && ({ type: 'text', raw: found.raw, text: found.raw, escaped: true } as never)
  }
}

/** Lines of a comment and of a diff begin like those of a list, where a paragraph ends. */
function findRestOfCode(paragraph: string, text: string): string {
  const opening = paragraph.lastIndexOf('/*')
  const isInComment = opening > paragraph.lastIndexOf('*/') && !paragraph[opening - 1]?.trim()
  const from = isInComment ? findEndOfComment(text, paragraph.length) : /^@@ -\d/m.test(paragraph) ? paragraph.length : -1
  if (from < 0) return ''
  // What a comment is about stands below it, up to a blank line.
  const end = isInComment ? /\n[ \t]*\n|$/g : /\n(?![-+ @\\\n]|diff |index )|$/g
  end.lastIndex = from
  return text.slice(paragraph.length, end.exec(text)!.index)
}

// Paths have these signs, too: "Serve /* from src/**/*.ts". Where a fence or a comment begins first, the end is not that of this one.
const endOfComment = /^[ \t]*(?:`{3}|~{3})|(?<!\S)\/\*|([^/*]\*+\/(?!\S))/gm

function findEndOfComment(text: string, from: number): number {
  endOfComment.lastIndex = from
  const found = endOfComment.exec(text)
  return found?.[1] ? found.index : -1
}

/** Not every script has blanks between its words. */
const beforeWord = /^[\s\p{Lo}\p{So}\p{Ps}\p{Pi}"'\u3001-\u303f\uff01-\uff65]?$/u
const behindWord = /^[\p{P}\p{S}]*(?:[\s\p{Lo}]|$)/u
/** Nobody stresses what begins so: "*.csv", "*, count(*)". */
const marksOfWord = /^[*~]+(?![.,;:/\\_)\]])/

function findAroundWords<Found extends { raw: string }>(text: string, before: string, find: () => Found | undefined): Found | undefined {
  const found = beforeWord.test(before) && marksOfWord.test(text) ? find() : undefined
  return found && behindWord.test(text.slice(found.raw.length)) ? found : undefined
}

function createRenderer(imageMode: ImageMode, rawHtml: RawHtmlMode): RendererObject {
  const keepsHtml = rawHtml === 'sanitize'
  return {
    html({ text, block }) {
      if (keepsHtml) return text
      return block ? `<p>${escapeHtml(text.trimEnd())}</p>\n` : escapeHtml(text)
    },

    link({ href, title, tokens }) {
      linkDepth += 1
      try {
        return renderLink(href, title, this.parser.parseInline(tokens))
      } finally {
        linkDepth -= 1
      }
    },

    image({ href, title, text, tokens }) {
      if (imageMode === 'label' || (imageMode === 'local' && isExternalSource(href))) {
        const plainText = tokens ? this.parser.parseInline(tokens, this.parser.textRenderer) : text
        return renderImageLabel({ href, title, text: plainText }, linkDepth > 0)
      }
      return keepsHtml && isPlayableVideo(href) ? renderVideo(href, 'metadata', title) : false
    },

    text(token) {
      // What a list item says: line breaks count within it, but not between it and the list below it.
      const words = rawHtml === 'typed' && token.type === 'text' && token.tokens
      return words ? `<span>${this.parser.parseInline(words)}</span>` : false
    },

    paragraph({ text }) {
      // An address alone in its paragraph: how videos stand in many a README.
      const address = text.trim()
      return keepsHtml && !/\s/.test(address) && isPlayableVideo(address) ? `${renderVideo(address, 'metadata')}\n` : false
    },
  }
}

function renderLink(target: string, title: string | null | undefined, content: string): string {
  const agent = parseAgentMentionHref(target)
  if (agent !== null) {
    const address = attribute('href', agentDocsHref(agent))
    return `<a data-morvalen-agent-mention="true"${address} target="_blank" rel="noopener noreferrer">${content}</a>`
  }
  const attachment = parseAttachmentMentionHref(target)
  if (attachment) {
    const { iconId, filename } = attachment
    const attributes = `${attribute('data-attachment-citation', iconId)}${attribute('title', filename)}`
    return `<span${attributes}>${escapeWrittenText(filename)}</span>`
  }
  const skill = parseSkillMentionHref(target)
  if (skill !== null) {
    const attributes = `${attribute('href', target)}${attribute('data-skill-name', skill)}${attribute('title', `$${skill}`)}`
    return `<a${attributes}>${escapeWrittenText(skill)}</a>`
  }
  const address = encodeAddress(target)
  return address === null ? content : renderExternalLink(address, title, content)
}

/** Null for half a surrogate pair, which no address can hold. */
function encodeAddress(address: string): string | null {
  try {
    const encoded = encodeURI(address).replace(/%25/g, '%')
    // The brackets around a numeric host are part of it.
    return encoded.replace(/^([a-z]+:\/\/)%5B([\da-f:.]+)%5D/i, '$1[$2]')
  } catch {
    return null
  }
}
