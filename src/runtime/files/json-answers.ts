import { parseJson } from '../../lib/parse-json'
// Answers of the server, read without trusting their form.

export async function readRecord(response: Response): Promise<Record<string, unknown>> {
  return asRecord(await readJson(response))
}

/** Undefined when the body is no JSON. A broken transfer still fails. */
export async function readJson(response: Response): Promise<unknown> {
  return parseJson(await response.text())
}

export function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}
