import type { z } from 'zod'
import { HttpFailure } from './failure'

const megabyte = 1024 * 1024
export const defaultBodyLimit = 32 * megabyte

/** Reads a JSON body of at most `limit` bytes. An empty body reads as an empty object. */
export async function readJsonBody(request: Request, limit = defaultBodyLimit): Promise<unknown> {
  const text = new TextDecoder().decode(await readBytes(request, limit))
  if (text.trim() === '') return {}
  let value: unknown
  try {
    value = JSON.parse(text)
  } catch {
    throw new HttpFailure(400, 'The request body is not valid JSON.')
  }
  if (isTooDeep(value)) throw new HttpFailure(400, 'The request body is nested too deeply.')
  return value
}

/** Checks and writers follow a value into its depth, and stumble where they run out of stack. */
const deepestNesting = 500

export function isTooDeep(value: unknown, levels = deepestNesting): boolean {
  if (typeof value !== 'object' || value === null) return false
  return levels === 0 || Object.values(value).some((inner) => isTooDeep(inner, levels - 1))
}

/** Reads a JSON body in the form of `schema`; anything else is refused with the name of the first field that is wrong. */
export async function readBody<Schema extends z.ZodType>(
  request: Request,
  schema: Schema,
  limit = defaultBodyLimit,
): Promise<z.output<Schema>> {
  const result = schema.safeParse(await readJsonBody(request, limit))
  if (result.success) return result.data
  const field = result.error.issues[0]?.path.join('.')
  const fault = field ? `The field "${field}" is missing or has the wrong form.` : 'The request body has the wrong form.'
  // Apps on phones are often older than their server.
  throw new HttpFailure(400, `${fault} An app or page of another version may have sent it: update the app, or load the page again.`)
}

/** The body as it came; more than `limit` bytes are refused. */
export async function readBytes(request: Request, limit = defaultBodyLimit): Promise<Uint8Array<ArrayBuffer>> {
  const tooLarge = () =>
    new HttpFailure(413, `The request is larger than ${limit < megabyte ? `${limit / 1024} KB` : `${Math.floor(limit / megabyte)} MB`}.`)
  if (Number(request.headers.get('content-length') ?? 0) > limit) throw tooLarge()
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of request.body ?? []) {
    size += chunk.byteLength
    if (size > limit) throw tooLarge()
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}
