import { decodeAddress } from './decode-address'

/** Whatever names a part draws it anew. Some 10,000 of them take a browser a second. */
const mostRepeated = 50_000
const deepest = 2_000

type Part = { inner: Part[]; named: string[]; size?: number }

const newPart = (named: string[] = []): Part => ({ inner: [], named })

/**
 * Parts of an SVG can repeat others, and these again others: a few lines then stand for billions, and the window that draws them
 * never answers again, even if they are only a picture in it. This reads each letter a few times at most, whatever the text is.
 */
export function isEndlessDrawing(text: string): boolean {
  // Names of entities could stand for parts. Drawing programs give them to addresses only.
  if (/<!ENTITY[^"'<>]*(?:"(?!https?:)[^"]*[#&<]|'(?!https?:)[^']*[#&<])/i.test(text)) return true
  const byName = new Map<string, Part>()
  const root = newPart()
  const open = [root]
  let count = 0
  for (const tag of readTags(text)) {
    if (tag.startsWith('/')) {
      if (open.length > 1) open.pop()
      continue
    }
    count += 1
    const attributes = tag.replace(/&#(?:x([0-9a-f]{1,5})|(\d{1,6}));/gi, (_, hex?: string, decimal?: string) =>
      String.fromCodePoint(parseInt(hex ?? decimal!, hex ? 16 : 10)),
    )
    const part = newPart(namedParts(attributes))
    // Thousands of shapes share a run of colours, which costs nothing.
    if (/^(?:\w+:)?(?:stop|linearGradient|radialGradient)\b/.test(tag)) part.size = 0
    const name = nameStart.exec(/\sid\s*=\s*["']([^]*)/.exec(attributes)?.[1] ?? '')?.[0]
    if (name) {
      const group = byName.get(name) ?? newPart()
      group.inner.push(part)
      byName.set(name, group)
    }
    open.at(-1)!.inner.push(part)
    if (!tag.endsWith('/')) open.push(part)
  }
  const measure = (part: Part, depth: number): number => {
    if (part.size !== undefined) return part.size
    // If it names itself, this stays.
    part.size = Infinity
    if (depth > deepest) return Infinity
    let size = 1
    for (const inner of part.inner) size += measure(inner, depth + 1)
    for (const name of part.named) size += measure(byName.get(name) ?? newPart(), depth + 1)
    return (part.size = size)
  }
  return measure(root, 0) > count + mostRepeated
}

/** A name may hold any letter, but how it is quoted differs from place to place: up to here it is the same everywhere. */
const nameStart = /^[^"'()\s;&#]+/

/** Not colours and labels, which are written alike. */
function namedParts(attributes: string): string[] {
  return [...attributes.matchAll(/(?<!(?:fill|stroke|color|label)\s*=\s*)["'(;]\s*#([^"'()\s;&#]+)/g)].map(([, name = '']) =>
    decodeAddress(name),
  )
}

/** What stands between "<" and ">" where an element begins or ends. */
function* readTags(text: string): Generator<string> {
  const skipped = [
    ['<!--', '-->'],
    ['<![CDATA[', ']]>'],
    ['<?', '?>'],
    ['<!', '>'],
  ] as const
  for (let start = text.indexOf('<'); start >= 0;) {
    const [, mark] = skipped.find(([beginning]) => text.startsWith(beginning, start)) ?? []
    const end = mark ? text.indexOf(mark, start) : findTagEnd(text, start)
    if (end < 0) return
    if (!mark) yield text.slice(start + 1, end)
    start = text.indexOf('<', end)
  }
}

/** Values may hold the sign that ends a tag. */
function findTagEnd(text: string, start: number): number {
  for (let at = start; at < text.length; at += 1) {
    const character = text[at]!
    if (character === '>') return at
    if (character === '"' || character === "'") at = text.indexOf(character, at + 1)
    if (at < 0) return -1
  }
  return -1
}
