/*
 * Walks a tree of rendered elements and writes it as markdown or plain text. A selection is first
 * cloned and given back the list, table or code around it, then put into a detached holder, so the
 * page stays as it is. From there joinChildren parts children into blocks and runs of inline text,
 * writeBlock and writeInline pick a writer by attribute, class or tag name, and those writers call
 * back into the same functions for what they contain. The format travels along as an argument, and
 * no state is kept between calls.
 */
import type { CopyFormat } from './decoration-context'

// Turns rendered elements back into the markdown they came from, or into text that reads well without it. Elements nobody has
// thought of here give what is in them.

/** Null when the selection leaves the rendered text it began in, or holds nothing. Only what is rendered again needs marks at the ends of lines. */
export function getMarkdownSelectionText(selected: Range, format: CopyFormat = 'markdown', marksLineEnds = false): string | null {
  const range = withoutEmptyEnd(selected)
  const root = rootOf(range.startContainer)
  if (!root || root !== rootOf(range.endContainer)) return null
  const holder = root.ownerDocument.createElement('div')
  holder.append(restoreContext(range, root))
  // Has to happen before the writing, since the writer for br gives a bare newline in both
  // formats.
  if (marksLineEnds) holder.querySelectorAll('br').forEach(markLineEnd)
  const text = serializeRenderedMarkdown(holder, format)
  return text.trim() ? text : null
}

function serializeRenderedMarkdown(root: ParentNode, format: CopyFormat = 'markdown'): string {
  return joinChildren(root.childNodes, '\n\n', format)
}

export function renderedMarkdownHtmlToPlainText(html: string, owner: Document): string {
  const template = owner.createElement('template')
  // The content of a template is inert, so parsing the HTML here loads no images.
  template.innerHTML = html
  return serializeRenderedMarkdown(template.content, 'plain')
}

// ---- which elements are what

const skipped = [
  'button',
  '[data-md-action]',
  '[data-md-menu]',
  '[data-md-code-actions]',
  '[data-md-disclosure-icon]',
  '[data-morvalen-markdown-image-label-icon]',
  '[data-md-table-measure]',
  '[data-md-nocopy]',
  '[data-markdown="mermaid-toolbar"]',
  '.katex-mathml',
  'colgroup',
  'input:not([type="checkbox"])',
].join()

const displayFormula = '.katex-display, [data-md-math="display"]'

const blocks = [
  displayFormula,
  '[data-markdown="mermaid-block"]',
  '[data-markdown="table-wrapper"]',
  '[data-component="markdown-code"]',
  'address',
  'article',
  'aside',
  'blockquote',
  'details',
  'div',
  'dl',
  'figure',
  'footer',
  'h1',
  'h2',
  'h3',
  'h4',
  'h5',
  'h6',
  'header',
  'hr',
  'li',
  'ol',
  'p',
  'pre',
  'section',
  'summary',
  'table',
  'ul',
].join()

/** A selection within one of these is a piece of a line, and no block. */
const lines = 'p, h1, h2, h3, h4, h5, h6, li, td, th, summary, dt, dd'

function isElement(node: Node): node is Element {
  return node.nodeType === Node.ELEMENT_NODE
}

// ---- the selection

/** A triple click also selects the beginning of the next block, without a word of it. */
function withoutEmptyEnd(selected: Range): Range {
  const range = selected.cloneRange()
  // An end at offset 0 of the text in a second paragraph moves to offset 0 of that paragraph, then
  // to offset 1 of their parent, where the loop stops. Only the clone moves, not the user's
  // selection.
  while (range.endOffset === 0 && range.endContainer !== range.commonAncestorContainer) range.setEndBefore(range.endContainer)
  return range
}

/** The source of an element may go on in its next line. */
function markLineEnd(lineEnd: Element): void {
  // Two spaces before a newline make a hard break in markdown. Where the text behind the break
  // already brings its newline, only the spaces are added, or a blank line would split the
  // paragraph.
  lineEnd.replaceWith(lineEnd.nextSibling?.nodeValue?.startsWith('\n') ? '  ' : '  \n')
}

function rootOf(node: Node): Element | null {
  return elementAt(node)?.closest('[data-markdown-content]') ?? null
}

function elementAt(node: Node): Element | null {
  return isElement(node) ? node : node.parentElement
}

/** What is selected, within the list, the table or the code it was taken from. */
function restoreContext(range: Range, root: Element): Node {
  const contents = range.cloneContents()
  let selected: Node = contents
  let around = elementAt(range.commonAncestorContainer)
  keepMarks(range, contents, around)
  // Words from within one heading or item come without its marks. The nearest block decides: code
  // inside an item is closest to its pre, so it goes on to the loop and gets its fence.
  if (around?.closest(`${blocks}, ${lines}`)?.matches(lines)) return selected
  while (around && around !== root && !around.matches(lines)) {
    const copy = around.cloneNode(false) as Element
    // The shallow copy has lost the items before the selection, so the number has to be worked out
    // from the original list, which still has them all.
    if (around.localName === 'ol') copy.setAttribute('start', String(firstNumber(around, range)))
    copy.appendChild(selected)
    selected = copy
    around = around.parentElement
  }
  return selected
}

/** The selection may begin within lists, which then begin with what is selected of them, and in an item's words, behind its box. */
function keepMarks(range: Range, contents: DocumentFragment, around: Element | null): void {
  const path: Element[] = []
  // Runs from just below the common ancestor down to where the selection starts. It stays empty
  // when the selection starts directly in that ancestor.
  for (let element = elementAt(range.startContainer); element && element !== around; element = element.parentElement) path.unshift(element)
  const line = path.findLast((element) => element.matches(`${blocks}, ${lines}`))
  const box = line?.querySelector(':scope > input[type="checkbox"]')
  // Cloning keeps the partly selected elements at the front, so the first element child at each
  // level is the copy of the next element on the path.
  let copy = contents.firstElementChild
  for (const element of path) {
    if (element.localName === 'ol') copy?.setAttribute('start', String(firstNumber(element, range)))
    // A selection that starts behind the checkbox has not cloned it, and writeBox would find
    // nothing. One that includes the box must not get a second.
    if (element === line && box && !range.intersectsNode(box)) copy?.prepend(box.cloneNode())
    copy = copy?.firstElementChild ?? null
  }
}

function firstNumber(list: Element, range: Range): number {
  const items = [...list.children].filter(({ localName }) => localName === 'li')
  // In a list that starts at 3, a selection from the second item on gives 3 + 1 = 4. If no item is
  // touched, findIndex gives -1, which is raised to 0 so that the list keeps its own start.
  return (
    startOf(list) +
    Math.max(
      0,
      items.findIndex((item) => range.intersectsNode(item)),
    )
  )
}

function startOf(list: Element): number {
  const start = parseInt(list.getAttribute('start') ?? '', 10)
  // A start of 0 is a valid number and must survive, so only a missing or unreadable one becomes
  // 1.
  return Number.isNaN(start) ? 1 : start
}

// ---- blocks

function joinChildren(nodes: Iterable<Node>, separator: string, format: CopyFormat): string {
  const pieces: string[] = []
  let line = ''
  // Ends the run of inline text gathered so far. Runs of nothing but white space are dropped, or
  // the newlines between rendered blocks would become empty pieces with separators of their own.
  const closeLine = () => {
    if (line.trim()) pieces.push(trimText(line))
    line = ''
  }
  for (const node of nodes) {
    // Skipped elements take the inline way even if they are blocks, because writeInline gives
    // nothing for them and the line around them goes on unbroken.
    if (!isElement(node) || !node.matches(blocks) || node.matches(skipped)) {
      line += writeInline(node, format)
      continue
    }
    closeLine()
    const block = writeBlock(node, format)
    if (block.trim()) pieces.push(block)
  }
  closeLine()
  return pieces.join(separator)
}

/** What somebody typed or pasted may begin with an indented line. A single space is only what stood before the words. */
function trimText(text: string): string {
  // One leading space goes, while two or more stay as an indent. If the leading white space holds
  // a newline, all of it goes.
  return text.trimEnd().replace(/^(?:\s*\n\s*| (?! ))/, '')
}

function writeBlock(element: Element, format: CopyFormat): string {
  const isMarkdown = format === 'markdown'
  // Marked elements are tested before tag names: a table's wrapper is a div, and walking its
  // children as blocks would miss what belongs to the table as a whole.
  if (element.matches('[data-markdown="mermaid-block"]')) {
    const source = element.getAttribute('data-md-source') ?? ''
    return isMarkdown ? fence(source, 'mermaid') : source
  }
  if (element.matches(displayFormula)) {
    const tex = readTex(element)
    if (!tex) return element.textContent
    return isMarkdown ? `$$\n${tex}\n$$` : tex
  }
  if (element.matches('[data-component="markdown-code"], pre')) return writeCode(element, format)
  if (element.matches('[data-markdown="table-wrapper"], table')) return writeTable(element, format)

  const write = blockWriters[element.localName]
  return write ? write(element, format) : joinChildren(element.childNodes, '\n\n', format)
}

const blockWriters: Record<string, (element: Element, format: CopyFormat) => string> = {
  h1: writeHeading,
  h2: writeHeading,
  h3: writeHeading,
  h4: writeHeading,
  h5: writeHeading,
  h6: writeHeading,
  hr: (_element, format) => (format === 'markdown' ? '---' : ''),
  ul: writeList,
  ol: writeList,
  // writeList writes its own items, so this serves an item that arrives without a list. The single
  // newline keeps a nested list close to the words above it.
  li: (item, format) => indent(joinChildren(item.childNodes, '\n', format), bullets[format]),
  blockquote(quote, format) {
    const text = joinChildren(quote.childNodes, '\n\n', format)
    // Blank lines get a mark too, or the quote would end between two paragraphs. A quote within a
    // quote has its marks already and gets another in front.
    return format === 'markdown' ? text.replace(/^.*$/gm, (line) => (line ? `> ${line}` : '>')) : text
  },
  details: writeDisclosure,
  p: (paragraph, format) => trimText(writeLine(paragraph, format)),
  summary: (summary, format) => writeLine(summary, format).trim(),
}

function writeHeading(heading: Element, format: CopyFormat): string {
  const text = writeLine(heading, format).trim()
  return format === 'markdown' ? `${'#'.repeat(Number(heading.localName[1]))} ${text}` : text
}

function writeDisclosure(disclosure: Element, format: CopyFormat): string {
  const summary = disclosure.querySelector(':scope > summary')
  const title = summary ? writeLine(summary, format).trim() : ''
  const body = joinChildren(
    [...disclosure.childNodes].filter((node) => node !== summary),
    '\n\n',
    format,
  )
  if (format === 'plain') return [title, body].filter(Boolean).join('\n\n')
  // The blank lines around the body matter: markdown takes lines right after an HTML tag as raw
  // HTML until a blank one comes.
  return `<details>\n<summary>${title}</summary>\n\n${body}\n\n</details>`
}

// ---- code

function writeCode(element: Element, format: CopyFormat): string {
  const code = (element.querySelector('code') ?? element).textContent
  return format === 'markdown' ? fence(code, languageOf(element)) : code.replace(/\n$/, '')
}

function languageOf(element: Element): string {
  const pre = element.matches('pre') ? element : element.querySelector('pre')
  const classes = pre?.querySelector('code')?.getAttribute('class') ?? ''
  const named = [pre?.getAttribute('data-md-lang'), /(?:^|\s)language-([\w+#.-]+)/.exec(classes)?.[1]]
  // The attribute goes before the class, and "text" counts as no language. A class of
  // "language-c++" gives "c++".
  return named.find((language) => language && language !== 'text') ?? ''
}

function fence(code: string, language: string): string {
  // The fence must be longer than any run of backticks in the code, or that run could close it. A
  // run of three gets a fence of four.
  const marks = '`'.repeat(Math.max(3, longestBackticks(code) + 1))
  return `${marks}${language}\n${code}${code.endsWith('\n') ? '' : '\n'}${marks}`
}

function longestBackticks(text: string): number {
  return Math.max(0, ...(text.match(/`+/g) ?? []).map((run) => run.length))
}

// ---- lists

const bullets = { markdown: '- ', plain: '• ' }
const boxes = { markdown: { ticked: '[x] ', empty: '[ ] ' }, plain: { ticked: '☑ ', empty: '☐ ' } }

function writeList(list: Element, format: CopyFormat): string {
  const first = startOf(list)
  const items = [...list.children].filter(({ localName }) => localName === 'li')
  return items
    .map((item, index) => {
      // Numbers are counted on from the start of the list: the third item of a list that starts at
      // 4 gets 6.
      const marker = list.localName === 'ol' ? `${first + index}. ` : bullets[format]
      return indent(writeBox(item, format) + joinChildren(item.childNodes, '\n', format), marker)
    })
    .join('\n')
}

function writeBox(item: Element, format: CopyFormat): string {
  // The box may lie directly in the item or in a paragraph of it. The inline writers give nothing
  // for it, so it is written only here.
  const box = item.querySelector(':scope > input[type="checkbox"], :scope > p > input[type="checkbox"]')
  if (!box) return ''
  return box.hasAttribute('checked') ? boxes[format].ticked : boxes[format].empty
}

function indent(text: string, marker: string): string {
  // Later lines are indented by the width of the marker, which keeps them within the item: two
  // spaces for a bullet, four for "10. ". Blank lines stay empty.
  return marker + text.replace(/\n(?=[^\n])/g, `\n${' '.repeat(marker.length)}`)
}

// ---- tables

function writeTable(element: Element, format: CopyFormat): string {
  const table = element.matches('table') ? element : element.querySelector('table')
  const rows = [...(table?.querySelectorAll('tr') ?? [])]
    .map((row) => [...row.children].filter(({ localName }) => /^t[hd]$/.test(localName)).map((cell) => writeCell(cell, format)))
    .filter((cells) => cells.length > 0)
  if (format === 'plain') return rows.map((cells) => cells.join('\t')).join('\n')

  // A markdown table needs a header, so the first row becomes it, even when only rows of the body
  // were selected.
  const [header, ...body] = rows
  if (!header) return ''
  // Rows may differ in length, as when a selection starts in the middle of one. Shorter ones are
  // filled up with empty cells to the longest.
  const columns = Math.max(...rows.map((cells) => cells.length))
  const writeRow = (cells: readonly string[]) => `| ${Array.from({ length: columns }, (_, index) => cells[index] ?? '').join(' | ')} |`
  return [header, Array<string>(columns).fill('---'), ...body].map(writeRow).join('\n')
}

function writeCell(cell: Element, format: CopyFormat): string {
  const text = writeLine(cell, format)
  if (format === 'plain') return text.replace(/\s*\n\s*/g, ' ').trim()
  // Works on the finished text, so a pipe within code or a formula is escaped as well. A newline
  // would end the row and becomes a space.
  return text
    .replaceAll('|', String.raw`\|`)
    .replace(/\n+/g, ' ')
    .trim()
}

// ---- within a line

function writeLine(element: ParentNode, format: CopyFormat): string {
  return Array.from(element.childNodes, (node) => writeInline(node, format)).join('')
}

function writeInline(node: Node, format: CopyFormat): string {
  if (node.nodeType === Node.TEXT_NODE) return node.nodeValue ?? ''
  if (!isElement(node) || node.matches(skipped)) return ''
  // A block within a line, as in a list within a cell.
  if (node.matches(blocks)) return writeBlock(node, format)
  // Comes after the test for blocks, so a display formula has already gone to writeBlock and gets
  // its double dollar signs.
  if (node.matches('.katex')) return writeFormula(node, format)
  const source = node.getAttribute('data-morvalen-markdown-image-source')
  if (source !== null) return writeImage(node.querySelector('img')?.getAttribute('alt') ?? writeLine(node, format).trim(), source, format)

  const write = inlineWriters[node.localName]
  return write ? write(node, format) : writeLine(node, format)
}

const inlineWriters: Record<string, (element: Element, format: CopyFormat) => string> = {
  strong: (element, format) => emphasize(element, '**', format),
  b: (element, format) => emphasize(element, '**', format),
  em: (element, format) => emphasize(element, '*', format),
  i: (element, format) => emphasize(element, '*', format),
  del: (element, format) => emphasize(element, '~~', format),
  s: (element, format) => emphasize(element, '~~', format),
  strike: (element, format) => emphasize(element, '~~', format),
  // Takes the bare text instead of writeLine, since marks within code would show up as characters.
  code: ({ textContent }, format) => (format === 'markdown' ? quoteCode(textContent) : textContent),
  br: () => '\n',
  img(image, format) {
    // A document's own files are shown from addresses of the moment.
    const source = image.getAttribute('data-file-src') ?? image.getAttribute('src')
    const alt = image.getAttribute('alt') ?? ''
    return source || format === 'plain' ? writeImage(alt, source ?? '', format) : ''
  },
  // The list has written the box.
  input: () => '',
  a: writeLink,
}

/** White space stays outside the marks, where they would have no effect. */
function emphasize(element: Element, marks: string, format: CopyFormat): string {
  const text = writeLine(element, format)
  // Marks go around the stretch from the first to the last visible character, and text of white
  // space alone stays unmarked. The replacement is a function because a dollar sign in a
  // replacement string has a meaning of its own.
  return format === 'markdown' ? text.replace(/\S(?:[\s\S]*\S)?/, (words) => marks + words + marks) : text
}

function quoteCode(text: string): string {
  const marks = '`'.repeat(longestBackticks(text) + 1)
  // A backtick at either end would merge with the marks. Markdown takes one space off each side
  // again, so the code itself doesn't change.
  const space = text.startsWith('`') || text.endsWith('`') ? ' ' : ''
  return marks + space + text + space + marks
}

function writeImage(alt: string, source: string, format: CopyFormat): string {
  return format === 'markdown' ? `![${alt}](${source})` : alt
}

function writeLink(link: Element, format: CopyFormat): string {
  const text = writeLine(link, format)
  const address = link.getAttribute('href')
  if (format === 'plain' || !address || link.getAttribute('data-morvalen-file-link') === 'true') return text
  // A link whose words are its address is written as the bare address, not twice.
  return text.trim() === address ? address : `[${text}](${address})`
}

function writeFormula(formula: Element, format: CopyFormat): string {
  const tex = readTex(formula)
  // A selection that cuts through a formula may have left the source behind. What was typeset is
  // then the best there is, without dollar signs.
  if (!tex) return (formula.querySelector('.katex-html') ?? formula).textContent
  return format === 'markdown' ? `$${tex}$` : tex
}

/** The source of a typeset formula, which its typesetter keeps beside it. */
export function readTex(formula: Element): string {
  // Searches below the formula directly, so it finds the source even inside the part that
  // `skipped` keeps out of the text. Gives an empty string when there is none, which callers here
  // take as a sign to fall back.
  return formula.querySelector('annotation[encoding="application/x-tex"]')?.textContent.trim() ?? ''
}
