// Answers of the server, read without trusting their form.

export async function readRecord(response: Response): Promise<Record<string, unknown>> {
  return asRecord(await readJson(response))
}

/** Undefined when the body is no JSON. A broken transfer still fails. */
export async function readJson(response: Response): Promise<unknown> {
  const text = await response.text()
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}

export function asRecord(value: unknown): Record<string, unknown> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}
