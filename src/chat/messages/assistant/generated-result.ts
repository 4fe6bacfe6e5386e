import { isRecord } from '../../../lib/is-record'
import { parseJson } from '../../../lib/parse-json'

/** A commit message or the description of a pull request, which the agent was asked to write as JSON. */
export type GeneratedResult = { kind: 'commit'; subject: string; highlights: string[] } | { kind: 'pr'; title: string; body: string }

/** Only an answer that is nothing else counts: one that merely shows such JSON must stay as it is. */
export function parseGeneratedResult(text: string): GeneratedResult | null {
  const answer = text.trim()
  const record = parseRecord(/^```(?:json)?[ \t]*\r?\n(.*)\n```$/is.exec(answer)?.[1]?.trim() ?? answer)
  if (!record) return null
  const [subject, title, body] = [trimmed(record.subject), trimmed(record.title), trimmed(record.body)]
  const highlights = Array.isArray(record.highlights) ? record.highlights.map(trimmed).filter(Boolean).slice(0, 3) : []
  if (subject) return { kind: 'commit', subject, highlights }
  return title || body ? { kind: 'pr', title, body } : null
}

function parseRecord(text: string): Record<string, unknown> | null {
  if (!text.startsWith('{')) return null
  const value = parseJson(text)
  return isRecord(value) ? value : null
}

function trimmed(value: unknown): string {
  return typeof value === 'string' ? value.trim() : ''
}

export function generatedResultText(result: GeneratedResult): string {
  if (result.kind === 'pr') return [result.title, result.body].filter(Boolean).join('\n\n')
  return [result.subject, ...result.highlights.map((highlight) => `- ${highlight}`)].join('\n')
}
