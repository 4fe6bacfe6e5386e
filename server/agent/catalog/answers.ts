import type { Context } from 'hono'
import type { z } from 'zod'
import { ApiError } from '../http/errors'
import type { AgentLocation, Kernel } from '../kernel'

/** Answers a call that is about a folder, in the published form: the folder beside the data. */
export function located(kernel: Kernel, read: (location: AgentLocation, context: Context) => unknown) {
  return async (context: Context): Promise<Response> => {
    const location = await kernel.locationOf(context.req.raw)
    return context.json({ location: { directory: location.directory }, data: await read(location, context) })
  }
}

/** The same for calls that only do something. */
export function done(kernel: Kernel, act: (location: AgentLocation, context: Context) => unknown) {
  return async (context: Context): Promise<Response> => {
    await act(await kernel.locationOf(context.req.raw), context)
    return context.body(null, 204)
  }
}

export function readQuery<Schema extends z.ZodType>(context: Context, schema: Schema): z.output<Schema> {
  const result = schema.safeParse(context.req.query())
  if (result.success) return result.data
  const field = String(result.error.issues[0]?.path[0] ?? '')
  throw new ApiError('InvalidRequestError', `The query "${field}" is missing or has the wrong form.`, { field })
}
