/*
 * Describes the saved servers and keeps them, together with the choice of the default one, as one
 * record in the host state. Changes are made by reading the whole record, altering a copy and
 * writing it back.
 */
import { z } from 'zod'
import { readHostState, writeHostState } from '../test-controls'
import { headersSchema } from './command'

// The servers that the shell has saved besides the one of this computer.

const relaySchema = z.strictObject({ relayUrl: z.string(), serverId: z.string(), hostEncPubJwk: z.looseObject({ kty: z.string() }) })

/** What the shell does not know of it is kept, too. */
export const savedHostSchema = z.looseObject({
  id: z
    .string()
    .min(1)
    .refine((id) => id !== 'local', 'The local server is not saved'),
  label: z.string().min(1),
  url: z.string().min(1),
  apiUrl: z.string().optional(),
  clientToken: z.string().optional(),
  requestHeaders: headersSchema.optional(),
  relay: relaySchema.optional(),
  serverId: z.string().optional(),
  sshForwarded: z.literal(true).optional(),
})

export const hostConfigFields = {
  hosts: z.array(savedHostSchema),
  defaultHostId: z.string().nullable(),
  initialHostChoiceCompleted: z.boolean().optional(),
}

export type SavedHost = z.output<typeof savedHostSchema>
export type HostConfig = { hosts: SavedHost[]; defaultHostId: string | null; initialHostChoiceCompleted?: boolean }

/**
 * With nothing kept yet, the default is `local`, the id that `savedHostSchema` refuses, so it
 * needs no entry in `hosts`.
 */
export function readHostConfig(): HostConfig {
  return readHostState<HostConfig>('hosts') ?? { hosts: [], defaultHostId: 'local', initialHostChoiceCompleted: true }
}

/**
 * Replaces the whole record, so callers spread what they read into it, or the other fields are
 * lost.
 */
export function writeHostConfig(config: HostConfig): void {
  writeHostState('hosts', config)
}

/**
 * The `apiUrl` goes before the `url` when a server has both.
 */
export const addressOfHost = ({ apiUrl, url }: SavedHost) => apiUrl ?? url
