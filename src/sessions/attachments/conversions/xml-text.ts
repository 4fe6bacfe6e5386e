// The XML of documents is read by its patterns: no entities are expanded, and each text is gone through once, however it is built.

export type XmlElement = {
  /** In lower case. */
  name: string
  /** The start tag. */
  tag: string
  inner: string
  start: number
  end: number
}

/**
 * In the order of the text, without those that stand within another one. `emptyNames` count as their start tag alone, as
 * does whatever closes itself.
 */
export function* findElements(xml: string, names: readonly string[], emptyNames: readonly string[] = []): Generator<XmlElement> {
  const opening = new RegExp(`<(${[...names, ...emptyNames].join('|')})(?=[\\s/>])[^<>]*>`, 'gi')
  const closings = new Map(names.map((name) => [name.toLowerCase(), new RegExp(`<(/?)${name}(?=[\\s/>])[^<>]*>`, 'gi') as RegExp | null]))
  for (let match = opening.exec(xml); match; match = opening.exec(xml)) {
    const [tag, name, start, innerStart] = [match[0], match[1]!.toLowerCase(), match.index, opening.lastIndex]
    const closing = closings.get(name)
    if (closing === undefined || tag.endsWith('/>')) {
      yield { name, tag, inner: '', start, end: innerStart }
    } else if (closing) {
      closing.lastIndex = innerStart
      const closed = findClosingTag(closing, xml)
      if (closed) {
        opening.lastIndex = closing.lastIndex
        yield { name, tag, inner: xml.slice(innerStart, closed.index), start, end: opening.lastIndex }
      } else closings.set(name, null)
    }
  }
}

/** `tags` finds those of one name, from within an element. */
function findClosingTag(tags: RegExp, xml: string): RegExpExecArray | null {
  let depth = 1
  for (let match = tags.exec(xml); match; match = tags.exec(xml)) {
    if (match[1]) depth -= 1
    else if (!match[0].endsWith('/>')) depth += 1
    if (depth === 0) return match
  }
  return null
}

export function listElements(xml: string, ...names: string[]): XmlElement[] {
  return [...findElements(xml, names)]
}

export function listTags(xml: string, name: string): string[] {
  return Array.from(findElements(xml, [], [name]), ({ tag }) => tag)
}

const attributePatterns = new Map<string, RegExp>()

/** An empty value is none. */
export function readAttribute(tag: string, name: string): string | undefined {
  if (!attributePatterns.has(name)) attributePatterns.set(name, new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)')`, 'i'))
  const [, double, single] = attributePatterns.get(name)!.exec(tag) ?? []
  return decodeReferences(double ?? single ?? '') || undefined
}

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }

export function decodeReferences(text: string): string {
  return text.replace(/&(?:#x([\da-fA-F]+)|#(\d+)|(lt|gt|quot|apos|amp));/g, (_, hex?: string, decimal?: string, entity?: string) => {
    if (entity) return entities[entity]!
    const code = hex ? parseInt(hex, 16) : Number(decimal)
    return code > 0x10ffff || (code >= 0xd800 && code <= 0xdfff) ? '\ufffd' : String.fromCodePoint(code)
  })
}

export function textWithoutTags(xml: string): string {
  return decodeReferences(xml.replace(/<[^<>]*>/g, ''))
}

export function tidyParagraph(text: string): string {
  return text
    .split('\n')
    .map((line) => line.trimEnd())
    .join('\n')
    .trim()
}
