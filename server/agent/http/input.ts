import type { Context } from 'hono'
import type { z } from 'zod'
import { readJsonBody } from '../../http/body'
import { ApiError } from './errors'

/** Prompts carry their files with them. */
const largestBody = 128 * 1024 * 1024

/** The JSON body in the form of `schema`. Fields that the schema does not know are dropped, unless it is a strict one. */
export async function readInput<Schema extends z.ZodType>(context: Context, schema: Schema): Promise<z.output<Schema>> {
  const body = await readJsonBody(context.req.raw, largestBody)
  let result = schema.safeParse(body)
  while (!result.success && dropNulls(body, result.error.issues)) result = schema.safeParse(body)
  if (result.success) return result.data
  const field = result.error.issues[0]?.path.join('.')
  const subject = field ? `The field "${field}" is missing or` : 'The body'
  throw new ApiError('InvalidRequestError', `${subject} has the wrong form`, { field })
}

/** The published client may write a missing field as null. Where null is a value of its own it stays. */
function dropNulls(body: unknown, issues: z.core.$ZodIssue[]): boolean {
  let dropped = false
  const paths = issues.flatMap((issue) =>
    issue.code === 'unrecognized_keys' ? issue.keys.map((key) => [...issue.path, key]) : [issue.path],
  )
  for (const path of paths) {
    const parent = path.slice(0, -1).reduce<unknown>((value, key) => (value as Record<PropertyKey, unknown> | undefined)?.[key], body)
    const key = path.at(-1)
    if (key === undefined || typeof parent !== 'object' || parent === null) continue
    const fields = parent as Record<PropertyKey, unknown>
    if (fields[key] !== null) continue
    delete fields[key]
    dropped = true
  }
  return dropped
}

export function pathPart(context: Context, name: string): string {
  return context.req.param(name) ?? ''
}

/** A whole number from the query; undefined when it is missing. */
export function queryNumber(context: Context, name: string, range: { from: number; to?: number }): number | undefined {
  const text = context.req.query(name)
  if (text === undefined) return undefined
  const number = Number(text)
  const isInRange = number >= range.from && number <= (range.to ?? Number.MAX_SAFE_INTEGER)
  if (text.trim() !== '' && Number.isInteger(number) && isInRange) return number
  throw new ApiError('InvalidRequestError', `"${name}" has to be a whole number from ${range.from} on`, { field: name })
}

export function queryFlag(context: Context, name: string): boolean {
  return context.req.query(name) === 'true'
}
