/*
 * Turns the content.xml of OpenDocument texts, presentations and spreadsheets into blocks of
 * markdown. The three converters start with openContent, which hands them the XML together with a
 * function bound to that part, so that picture addresses are resolved against it. Blocks are
 * yielded in reading order, and a missing part yields none, not even a heading.
 */
import type { DocumentReader } from './document-reader'
import { findElements, listElements, readAttribute, textWithoutTags, tidyParagraph } from './xml-text'

// Text documents, presentations and spreadsheets of OpenDocument. All of them keep their content in one part.

const longestSpaceRun = 100

function openContent(reader: DocumentReader) {
  const content = reader.part('content.xml')
  const cite = (tag: string) => reader.pictures.cite(content.resolve(readAttribute(tag, 'xlink:href')))

  // Text between the special elements is stripped of its tags piece by piece, and the tail after
  // the last one is added at the end: "a<text:tab/>b" becomes a, tab, b.
  function paragraphText(xml: string): string {
    let [text, position] = ['', 0]
    for (const { name, tag, start, end } of findElements(xml, [], ['draw:image', 'text:tab', 'text:line-break', 'text:s'])) {
      const piece = name === 'draw:image' ? `\n${cite(tag)}\n` : name === 'text:s' ? spaceRun(tag) : name === 'text:tab' ? '\t' : '\n'
      text += textWithoutTags(xml.slice(position, start)) + piece
      position = end
    }
    return tidyParagraph(text + textWithoutTags(xml.slice(position)))
  }

  /** The paragraphs, headings and pictures of a stretch. */
  function itemsOf(xml: string): string[] {
    // Elements inside a match are not given again, so a picture within a paragraph is cited by
    // paragraphText alone, and only those outside paragraphs arrive here.
    const elements = findElements(xml, ['text:p', 'text:h'], ['draw:image'])
    return Array.from(elements, ({ name, tag, inner }) => (name === 'draw:image' ? cite(tag) : paragraphText(inner))).filter(Boolean)
  }
  return { xml: content.xml, itemsOf }
}

/**
 * One short tag can ask for a huge run, so the output is capped: a count of 250 gives 100 spaces
 * and "[150 additional spaces omitted]". Without a count it is one space.
 */
function spaceRun(tag: string): string {
  const written = readAttribute(tag, 'text:c') ?? '1'
  const count = /^\d+$/.test(written) ? Number(written) : 0
  if (count >= 1 && count <= longestSpaceRun) return ' '.repeat(count)
  const rest = count > 0 && Number.isSafeInteger(count) ? `${count - longestSpaceRun} additional` : 'Additional'
  return `${' '.repeat(longestSpaceRun)}[${rest} spaces omitted]`
}

export function* convertOpenText(reader: DocumentReader): Generator<string> {
  const { xml, itemsOf } = openContent(reader)
  if (xml) yield* ['# Document', ...itemsOf(xml)]
}

export function* convertOpenPresentation(reader: DocumentReader): Generator<string> {
  const { xml, itemsOf } = openContent(reader)
  if (xml) yield '# Presentation'
  for (const [index, { tag, inner }] of listElements(xml, 'draw:page').entries()) {
    yield* [`## Slide: ${readAttribute(tag, 'draw:name') ?? index + 1}`, ...itemsOf(inner)]
  }
}

export function* convertOpenSpreadsheet(reader: DocumentReader): Generator<string> {
  const { xml, itemsOf } = openContent(reader)
  if (xml) yield '# Workbook'
  for (const table of findElements(xml, ['table:table'])) {
    yield `## Sheet: ${readAttribute(table.tag, 'table:name') ?? 'Sheet'}`
    for (const shapes of findElements(table.inner, ['table:shapes'])) yield* itemsOf(shapes.inner)
    for (const row of findElements(table.inner, ['table:table-row'])) {
      const cells = listElements(row.inner, 'table:table-cell').map(({ inner }) => itemsOf(inner).join(' '))
      // Only trailing blanks go; those in between must stay to hold the columns apart.
      while (cells.at(-1) === '') cells.pop()
      if (cells.length > 0) yield cells.join(' | ')
    }
  }
}
