/*
 * Checks the address of a service that the user adds and turns its description into an entry with
 * a key as the only way to sign in.
 */
import { z } from 'zod'
import { ApiError } from '../http/errors'

export const addedServiceSchema = z.object({
  id: z.string(),
  name: z.string(),
  methods: z.tuple([z.object({ type: z.literal('key') })]),
})
export type AddedService = z.output<typeof addedServiceSchema>

const descriptionPath = '/.well-known/opencode'
const longestWait = 10_000
const description = z.object({ name: z.string().max(200).optional() })

/** Only the name is taken from the description: what a stranger's file asks to run is not run. */
export async function readServiceDescription(address: string): Promise<AddedService> {
  const url = URL.canParse(address) ? new URL(address) : null
  if (!url || !/^https?:$/.test(url.protocol)) throw invalid('This is not an address of a service.')
  // The path starts at the root, so an address ending in /a/b is asked at /.well-known/opencode
  // too. A failed or late request gives null, as do a bad status and broken JSON, and null fails
  // the schema below: all end in the same error.
  const answer = await fetch(new URL(descriptionPath, url), { signal: AbortSignal.timeout(longestWait) }).catch(() => null)
  const content: unknown = answer?.ok ? await answer.json().catch(() => null) : null
  const described = description.safeParse(content)
  if (!described.success) throw invalid(`${url.host} does not describe a service.`)
  // The host serves as id, with its port if that isn't the usual one, and as name when none is
  // given.
  return { id: url.host, name: described.data.name ?? url.host, methods: [{ type: 'key' }] }
}

function invalid(message: string): ApiError {
  return new ApiError('InvalidRequestError', message, { field: 'url' })
}
