import { z } from 'zod'
import { gitRemotesSchema } from './git-network'

// What a checkout gets from elsewhere than its remote: the calls /api/git/parts and /api/git/identity/part.

const endpointSchema = gitRemotesSchema.shape.remotes.element.shape.fetch

const kindSchema = z.enum(['submodule', 'lfs'])

const checkoutPartSchema = z.object({
  kind: kindSchema,
  /** Of a submodule. Large files have one address together. */
  path: z.string().nullable(),
  endpoint: endpointSchema,
  /** How many of its files are not here. A submodule counts as one. */
  missing: z.number(),
})
export type CheckoutPart = z.output<typeof checkoutPartSchema>

/** GET /parts */
export const checkoutPartsSchema = z.object({
  parts: z.array(checkoutPartSchema),
  /** Git knows on the server's machine how to get large files. */
  canFetchLarge: z.boolean(),
  /** It gets all of them with each checkout, so those that are missing could not be fetched. */
  bringsLarge: z.boolean().optional(),
})
export type CheckoutParts = z.output<typeof checkoutPartsSchema>

/** PUT /identity/part: how this address is signed in to. Null: as a remote at the same host, again. Answers the binding. */
export const bindPartSchema = z.object({ identityId: z.string().nullable(), kind: kindSchema, fingerprint: z.string() })
