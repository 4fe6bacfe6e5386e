import { parseUrl } from '../../lib/parse-url'
import type { FormRequest } from '../../runtime/opencode/records'

// How the chat reads what OpenCode's web search says and asks.

export type WebSearchResult = {
  url: string
  /** Without "www." */
  host: string
  /** Null: the result has no other title than its address. */
  title: string | null
  published: string | null
  snippet: string | null
}
export type WebSearchOutput = { kind: 'empty' } | { kind: 'results'; results: WebSearchResult[] }

const heading = /^## \[(.*)\]\((https?:\/\/\S+)\)$/i

/** Null: the text has another form and is shown as it is. */
export function parseWebSearchResults(text: string): WebSearchOutput | null {
  const trimmed = text.trim()
  if (trimmed.startsWith('No search results found.')) return { kind: 'empty' }
  const sections: { heading: RegExpExecArray; lines: string[] }[] = []
  for (const line of trimmed.split(/\r?\n/)) {
    const match = heading.exec(line)
    if (match) sections.push({ heading: match, lines: [] })
    else if (sections.length === 0) return null
    else sections.at(-1)!.lines.push(line)
  }
  const results: WebSearchResult[] = []
  for (const {
    heading: [, title = '', url = ''],
    lines,
  } of sections) {
    const host = parseUrl(url)?.hostname.replace(/^www\./, '')
    if (!host) return null
    const published = /^Published: (\S+)$/.exec(lines[0] ?? '')?.[1] ?? null
    const snippet = (published ? lines.slice(1) : lines).join('\n').trim() || null
    results.push({ url, host, title: title && title !== url ? title : null, published, snippet })
  }
  return { kind: 'results', results }
}

/** The provider that a search call names. */
export function readWebSearchProviderArg(input: { provider?: unknown } | null | undefined): string | null {
  const provider = input?.provider
  return typeof provider === 'string' && provider ? provider : null
}

export type WebSearchChoiceForm = { step: 'choice' | 'provider'; fieldKey: string; options: { value: string; label: string }[] }

/** The question with which OpenCode asks for a search provider. Null: the form asks something else. */
export function readWebSearchChoiceForm({ metadata, fields }: FormRequest): WebSearchChoiceForm | null {
  const [field] = fields
  if (metadata?.kind !== 'websearch.provider' || fields.length !== 1 || field?.type !== 'string' || !field.options) return null
  const { key } = field
  if (key !== 'choice' && key !== 'provider') return null
  return { step: key, fieldKey: key, options: field.options.map(({ value, label }) => ({ value, label })) }
}
