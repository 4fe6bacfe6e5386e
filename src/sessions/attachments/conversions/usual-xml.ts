import { findElements } from './xml-text'

// Programs write the same document in several ways. The converters look for one of them.

const usualPrefixes = new Map(
  Object.entries({
    'wordprocessingml/main': 'w',
    'spreadsheetml/main': '',
    'presentationml/main': 'p',
    'drawingml/main': 'a',
    'drawingml/spreadsheetDrawing': 'xdr',
    'officeDocument/relationships': 'r',
    'package/relationships': '',
    'markup-compatibility': 'mc',
    'urn:schemas-microsoft-com:vml': 'v',
    'urn:oasis:names:tc:opendocument:xmlns:text:1.0': 'text',
    'urn:oasis:names:tc:opendocument:xmlns:table:1.0': 'table',
    'urn:oasis:names:tc:opendocument:xmlns:drawing:1.0': 'draw',
    'http://www.w3.org/1999/xlink': 'xlink',
  }),
)

/** With the usual prefix for each namespace, whatever the document calls it. */
export function withUsualPrefixes(xml: string): string {
  const root = /<[^<>!?][^<>]*>/.exec(xml)?.[0] ?? ''
  const changed = new Map<string, string>()
  for (const [, prefix = '', double, single] of root.matchAll(/\sxmlns(?::([\w.-]+))?\s*=\s*(?:"([^"]*)"|'([^']*)')/g)) {
    // Office documents have two names for each, of which one holds a year.
    const namespace = (double ?? single)!.replace(/^http:\/\/(?:schemas\.openxmlformats\.org|purl\.oclc\.org\/ooxml)\//, '')
    const usual = usualPrefixes.get(namespace.replace('/2006', ''))
    if (usual !== undefined && usual !== prefix) changed.set(prefix, usual)
  }
  if (changed.size === 0) return xml
  const rename = (prefix: string) => {
    const usual = changed.get(prefix) ?? prefix
    return usual && `${usual}:`
  }
  return xml.replace(
    /<(\/?)(?:([\w.-]+):)?([\w.-]+)(?=[\s/>])([^<>]*)>/g,
    (_tag, slash: string, prefix: string | undefined, name, rest: string) => {
      const attributes = rest.replace(/(\s)([\w.-]+):(?=[\w.-]+\s*=)/g, (_, space: string, own: string) => space + rename(own))
      return `<${slash}${rename(prefix ?? '')}${name}${attributes}>`
    },
  )
}

/** Deleted text, who wrote a comment and when, and text boxes a second time, for programs that don't know their present form. */
const asides = ['text:tracked-changes', 'dc:creator', 'dc:date', 'meta:creator-initials', 'loext:sender-initials', 'mc:Fallback']
const someText = /<[wa]:t(?=[\s>])[^<>]*>\s*[^<\s]/

export function withoutAsides(xml: string): string {
  let [text, position] = ['', 0]
  for (const { name, inner, start, end } of findElements(xml, asides)) {
    // A picture may be the only form that can be read.
    if (name === 'mc:fallback' && !someText.test(inner)) continue
    text += xml.slice(position, start)
    position = end
  }
  return text + xml.slice(position)
}

/** Paragraphs of notes, comments and text boxes stand within another one. Here they follow it. */
export function withoutInnerParagraphs(xml: string): string {
  const pieces = ['']
  const open: number[] = []
  let position = 0
  const moveOn = (end: number) => {
    pieces[open.at(-1) ?? pieces.length - 1] += xml.slice(position, end)
    position = end
  }
  for (const { 0: tag, index } of xml.matchAll(/<\/?(?:w:p|text:p|text:h)(?=[\s/>])[^<>]*>/gi)) {
    if (tag.startsWith('</')) {
      moveOn(index + tag.length)
      open.pop()
      if (open.length === 0) pieces.push('')
    } else if (!tag.endsWith('/>')) {
      moveOn(index)
      open.push(pieces.push('') - 1)
    }
  }
  moveOn(xml.length)
  return pieces.join('')
}
