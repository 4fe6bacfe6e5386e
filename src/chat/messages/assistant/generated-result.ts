import { isRecord } from '../../../lib/is-record'
import { parseJson } from '../../../lib/parse-json'

/** A commit message or the description of a pull request, which the agent was asked to write as JSON. */
export type GeneratedResult = { kind: 'commit'; subject: string; highlights: string[] } | { kind: 'pr'; title: string; body: string }

/**
 * Only an answer that is nothing else counts: one that merely shows such JSON must stay as it is. So must other records, of which
 * the card would hide a part.
 */
export function parseGeneratedResult(text: string): GeneratedResult | null {
  const answer = text.trim()
  const record = parseRecord(/^```(?:json)?[ \t]*\r?\n(.*)\n```$/is.exec(answer)?.[1]?.trim() ?? answer)
  if (!record) return null
  const hasOnly = (...fields: string[]) => Object.keys(record).every((key) => fields.includes(key))
  const { subject, highlights = [], title = '', body = '' } = record
  if (hasOnly('subject', 'highlights') && isText(subject) && subject.trim() && Array.isArray(highlights) && highlights.every(isText)) {
    const shown = highlights
      .map((highlight) => highlight.trim())
      .filter(Boolean)
      .slice(0, 3)
    return { kind: 'commit', subject: subject.trim(), highlights: shown }
  }
  const isPull = hasOnly('title', 'body') && isText(title) && isText(body) && (title + body).trim() !== ''
  return isPull ? { kind: 'pr', title: title.trim(), body: body.trim() } : null
}

function parseRecord(text: string): Record<string, unknown> | null {
  if (!text.startsWith('{')) return null
  const value = parseJson(text)
  return isRecord(value) ? value : null
}

const isText = (value: unknown): value is string => typeof value === 'string'

export function generatedResultText(result: GeneratedResult): string {
  if (result.kind === 'pr') return [result.title, result.body].filter(Boolean).join('\n\n')
  return [result.subject, ...result.highlights.map((highlight) => `- ${highlight}`)].join('\n')
}
