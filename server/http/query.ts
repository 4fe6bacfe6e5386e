import type { z } from 'zod'
import { HttpFailure } from './failure'

/** Reads the query of an address in the form of `schema`; anything else is refused with the name of the first field that is wrong. */
export function readQuery<Schema extends z.ZodType>(request: Request, schema: Schema): z.output<Schema> {
  const result = schema.safeParse(Object.fromEntries(new URL(request.url).searchParams))
  if (result.success) return result.data
  const field = result.error.issues[0]?.path.join('.')
  throw new HttpFailure(
    400,
    field ? `"${field}" is missing in the address, or has the wrong form.` : 'The address of this call has the wrong form.',
  )
}
