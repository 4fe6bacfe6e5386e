/*
 * These routes put the form desk on HTTP: list, open, answer and dismiss. The schemas check the
 * shape of a request body, the session in the path is resolved, and the desk does the rest.
 * Whether an answer fits its form is decided there, not by the schemas, and errors the desk throws
 * are not caught here.
 */
import type { LocationRef } from '@opencode/client'
import type { Context } from 'hono'
import { z } from 'zod'
import type { Core } from '../core'
import { pathPart, readInput } from '../http/input'
import type { AgentRoutes, FormRequest } from '../kernel'
import { metadata } from './prompt-schemas'

const text = z.string().optional()
const condition = z.object({ key: z.string(), op: z.enum(['eq', 'neq']), value: z.union([z.string(), z.number(), z.boolean()]) })
const option = z.object({ value: z.string(), label: z.string(), description: text })
/**
 * Shared by the field types that take an answer. An external field has only its own few keys, so
 * it can be neither required nor conditional.
 */
const common = {
  key: z.string().min(1),
  title: text,
  description: text,
  required: z.boolean().optional(),
  when: z.array(condition).optional(),
  hidden: z.boolean().optional(),
}
/**
 * Limits on length and number of choices: whole numbers from 0 up, unlike `range`, which allows
 * negative and fractional values.
 */
const count = z.number().int().nonnegative().optional()
const range = { minimum: z.number().optional(), maximum: z.number().optional(), default: z.number().optional() }
/**
 * `type` picks the one schema a field is checked against, so a default must suit its field: a list
 * of texts for a multiselect, a boolean for a yes or no question.
 */
const field = z.discriminatedUnion('type', [
  z.object({
    ...common,
    type: z.literal('string'),
    format: z.enum(['email', 'uri', 'date', 'date-time']).optional(),
    minLength: count,
    maxLength: count,
    pattern: text,
    placeholder: text,
    default: text,
    options: z.array(option).optional(),
    custom: z.boolean().optional(),
  }),
  z.object({ ...common, ...range, type: z.literal('number') }),
  z.object({ ...common, ...range, type: z.literal('integer') }),
  z.object({ ...common, type: z.literal('boolean'), default: z.boolean().optional() }),
  z.object({
    ...common,
    type: z.literal('multiselect'),
    options: z.array(option),
    minItems: count,
    maxItems: count,
    custom: z.boolean().optional(),
    default: z.array(z.string()).optional(),
  }),
  z.object({ key: z.string().min(1), type: z.literal('external'), url: z.string(), title: text, description: text }),
])
/**
 * A caller may bring its own id with the prefix "frm_". If it is left out, the desk makes one. A
 * form needs at least one field.
 */
const creation = z.object({
  id: z.string().startsWith('frm_').optional(),
  title: z.string(),
  metadata: metadata.optional(),
  fields: z.array(field).min(1),
})
/**
 * Any value some field could take. The desk matches it with the type of the actual field later.
 */
const value = z.union([z.string(), z.number(), z.boolean(), z.array(z.string())])

export function formRoutes(routes: AgentRoutes, core: Core): void {
  const { forms, sessions, locations } = core

  /** Forms that belong to no session stand under "global". */
  async function owner(context: Context): Promise<{ sessionID: string; location?: LocationRef }> {
    const sessionID = pathPart(context, 'sessionID')
    // "global" skips the session lookup and leaves the location undefined, and the desk lists such
    // forms for every directory.
    return sessionID === 'global' ? { sessionID } : { sessionID, location: (await sessions.require(sessionID)).info.location }
  }

  routes.get('/api/form', async (context) => {
    const { directory } = await locations.ofRequest(context.req.raw)
    return context.json({ location: { directory }, data: forms.ofDirectory(directory) })
  })

  routes.get('/api/session/:sessionID/form', async (context) => context.json({ data: forms.ofSession((await owner(context)).sessionID) }))

  routes.post('/api/session/:sessionID/form', async (context) => {
    const request = await readInput(context, creation)
    const { sessionID, location } = await owner(context)
    // No callback is passed, so nothing here waits for the outcome: it shows in the form's state
    // and in the events the desk sends.
    return context.json({ data: forms.open(sessionID, location, request as FormRequest) })
  })

  routes.post('/api/session/:sessionID/form/:formID/reply', async (context) => {
    const { answer } = await readInput(context, z.object({ answer: z.record(z.string(), value) }))
    const { sessionID } = await owner(context)
    forms.reply(sessionID, pathPart(context, 'formID'), answer)
    return context.body(null, 204)
  })

  routes.delete('/api/session/:sessionID/form/:formID', async (context) => {
    const { sessionID } = await owner(context)
    // The form is marked as cancelled rather than removed, so a second call finds it settled and
    // fails for as long as the desk keeps it.
    forms.cancel(sessionID, pathPart(context, 'formID'))
    return context.body(null, 204)
  })
}
