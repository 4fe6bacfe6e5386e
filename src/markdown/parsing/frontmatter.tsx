/*
 * Turns YAML text into a list of names and values and shows it as a grid. Parsing sorts each value
 * into one of three kinds, and the kind decides the markup. Text that is no YAML mapping is shown
 * as it was written, so nothing gets lost.
 */
import { useMemo } from 'react'
import { parse, stringify } from 'yaml'

// The facts at the head of a file, as people read them.

export type Frontmatter = { kind: 'raw'; text: string } | { kind: 'properties'; properties: FrontmatterProperty[] }
export type FrontmatterProperty = { name: string; value: FrontmatterPropertyValue }
export type FrontmatterPropertyValue = { kind: 'list'; items: string[] } | { kind: 'code' | 'text'; text: string }

function parseFrontmatter(text: string): Frontmatter {
  try {
    const record: unknown = parse(text)
    // A single word, a list or an empty text, which parses to null, has no names to show and stays
    // raw.
    if (typeof record !== 'object' || record === null || Array.isArray(record)) return { kind: 'raw', text }
    return { kind: 'properties', properties: Object.entries(record).map(([name, value]) => ({ name, value: describeValue(value) })) }
  } catch {
    return { kind: 'raw', text }
  }
}

function describeValue(value: unknown): FrontmatterPropertyValue {
  // An empty list passes too and shows no items. Null inside a list becomes the word "null",
  // unlike a null that is the whole value.
  if (Array.isArray(value) && value.every((item) => typeof item !== 'object' || item === null)) {
    return { kind: 'list', items: value.map(String) }
  }
  // Lists that hold an object or another list also end up here, as YAML again. Its final line
  // break would show in preformatted text, so it is cut.
  if (typeof value === 'object' && value !== null) return { kind: 'code', text: stringify(value).trimEnd() }
  return { kind: 'text', text: value === null ? '' : String(value) }
}

const codeClasses = 'overflow-x-auto font-mono text-code whitespace-pre'

export function FrontmatterProperties({ text }: { text: string }) {
  const frontmatter = useMemo(() => parseFrontmatter(text), [text])
  if (frontmatter.kind === 'raw') {
    return (
      <pre dir="ltr" className={`mb-6 rounded-lg border px-3 py-2 text-muted-foreground ${codeClasses}`}>
        {frontmatter.text}
      </pre>
    )
  }
  // An empty mapping, "{}", parses well but has no rows; without this an empty grid would leave
  // its border and margin.
  if (frontmatter.properties.length === 0) return null
  return (
    <dl className="mb-6 grid grid-cols-[fit-content(40%)_minmax(0,1fr)] gap-x-4 gap-y-1.5 border-b pb-4 text-ui">
      {frontmatter.properties.map(({ name, value }) => (
        <div key={name} className="contents">
          <dt className="text-muted-foreground">{name}</dt>
          <dd className="min-w-0">
            <FrontmatterValue value={value} />
          </dd>
        </div>
      ))}
    </dl>
  )
}

function FrontmatterValue({ value }: { value: FrontmatterPropertyValue }) {
  if (value.kind === 'list') {
    return (
      <ul className="flex flex-wrap gap-1">
        {value.items.map((item, index) => (
          <li key={index} dir="auto" className="rounded-md bg-active px-1.5">
            {item}
          </li>
        ))}
      </ul>
    )
  }
  if (value.kind === 'code') {
    return (
      <pre dir="ltr" className={codeClasses}>
        {value.text}
      </pre>
    )
  }
  return (
    <span dir="auto" className="wrap-break-word whitespace-pre-wrap">
      {value.text}
    </span>
  )
}
