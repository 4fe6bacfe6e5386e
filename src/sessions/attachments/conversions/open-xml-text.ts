/*
 * Turns Word documents and PowerPoint presentations into blocks of markdown. Both converters pass
 * a part to paragraphs, which picks the outermost elements of the given names and has
 * paragraphText flatten each, citing pictures through the reader's shared collector. Headers and
 * footers follow the body, while notes follow their own slide.
 */
import type { DocumentPart, DocumentReader } from './document-reader'
import { findElements, listElements, readAttribute, textWithoutTags, tidyParagraph } from './xml-text'

// Word processing documents and presentations of Office Open XML.

const runs = ['w:t', 'a:t', 'text:span']
const tabs = ['w:tab', 'text:tab']
const breaks = ['w:br', 'a:br', 'text:line-break']
const pictures = ['a:blip', 'v:imagedata', 'draw:image']

function paragraphText(reader: DocumentReader, part: DocumentPart, xml: string): string {
  // Only text inside a run element counts, and anything else between the matches is dropped. The
  // names compared here must be in lower case, because findElements returns them so.
  const pieces = Array.from(findElements(xml, runs, [...tabs, ...breaks, ...pictures]), ({ name, tag, inner }) => {
    if (runs.includes(name)) return textWithoutTags(inner)
    if (!pictures.includes(name)) return tabs.includes(name) ? '\t' : '\n'
    const address = readAttribute(tag, 'xlink:href')
    // A direct address is resolved as a path; otherwise the picture is named by a relationship id,
    // under either of two attributes.
    const path = address ? part.resolve(address) : part.related(readAttribute(tag, 'r:embed') ?? readAttribute(tag, 'r:id'))
    return `\n${reader.pictures.cite(path)}\n`
  })
  return tidyParagraph(pieces.join(''))
}

function paragraphs(reader: DocumentReader, part: DocumentPart, ...names: string[]): string[] {
  return listElements(part.xml, ...names)
    .map(({ inner }) => paragraphText(reader, part, inner))
    .filter(Boolean)
}

export function* convertWordDocument(reader: DocumentReader): Generator<string> {
  const main = reader.part('word/document.xml')
  if (!main.xml) return
  yield '# Document'
  yield* paragraphs(reader, main, 'w:p')
  for (const path of reader.paths(/^word\/(?:header|footer)\d+\.xml$/i).sort()) {
    const texts = paragraphs(reader, reader.part(path), 'w:p')
    if (texts.length > 0) yield* [/header/i.test(path) ? '## Header' : '## Footer', ...texts]
  }
}

export function* convertPresentation(reader: DocumentReader): Generator<string> {
  const slidePath = /^ppt\/slides\/slide(\d+)\.xml$/i
  // Compares as numbers, since text order would put slide10 before slide2.
  const numberOf = (path: string) => Number(slidePath.exec(path)?.[1])
  const paths = reader.paths(slidePath).sort((one, other) => numberOf(one) - numberOf(other))
  if (paths.length > 0) yield '# Presentation'
  for (const [index, path] of paths.entries()) {
    const slide = reader.part(path)
    // Slide pictures stand outside the text paragraphs, so p:pic is listed as if it were one and
    // yields its citation.
    const texts = paragraphs(reader, slide, 'a:p', 'p:pic')
    // Headings count positions, not file numbers: slide2 and slide5 alone become 1 and 2.
    yield* [`## Slide ${index + 1}`, ...(texts.length > 0 ? texts : ['[Empty slide]'])]
    const notesPath = slide.relatedByType('/notesSlide')
    const notes = notesPath ? paragraphs(reader, reader.part(notesPath), 'a:p') : []
    if (notes.length > 0) yield* [`### Slide ${index + 1} notes`, ...notes]
  }
}
