import type { z } from 'zod'
import { HttpFailure } from './failure'

export const defaultBodyLimit = 32 * 1024 * 1024

/** Reads a JSON body of at most `limit` bytes. An empty body reads as an empty object. */
export async function readJsonBody(request: Request, limit = defaultBodyLimit): Promise<unknown> {
  const text = await readTextBody(request, limit)
  if (text.trim() === '') return {}
  try {
    return JSON.parse(text)
  } catch {
    throw new HttpFailure(400, 'The request body is not valid JSON.')
  }
}

/** Reads a JSON body in the form of `schema`; anything else is refused with the name of the first field that is wrong. */
export async function readBody<Schema extends z.ZodType>(request: Request, schema: Schema, limit = defaultBodyLimit): Promise<z.output<Schema>> {
  const result = schema.safeParse(await readJsonBody(request, limit))
  if (result.success) return result.data
  const issue = result.error.issues[0]
  const field = issue?.path.join('.')
  throw new HttpFailure(400, field ? `The field "${field}" is missing or has the wrong form.` : 'The request body has the wrong form.')
}

async function readTextBody(request: Request, limit: number): Promise<string> {
  const tooLarge = () => new HttpFailure(413, `The request is larger than ${Math.floor(limit / 1024 / 1024)} MB.`)
  if (Number(request.headers.get('content-length') ?? 0) > limit) throw tooLarge()
  if (!request.body) return ''
  const decoder = new TextDecoder()
  let size = 0
  let text = ''
  for await (const chunk of request.body) {
    size += chunk.byteLength
    if (size > limit) throw tooLarge()
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}
