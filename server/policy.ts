import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { z } from 'zod'
import type { EnterprisePolicy } from '../src/contract/settings'

const name = z.string().trim().min(1)
/** Whatever else somebody lays down there would not be kept, so it counts as a mistake. */
const policyFile = z.strictObject({
  organization: name.optional(),
  opencodeBinary: name.optional(),
  /** Servers answer their own machine alone: no network, no tunnel, no relay. */
  networkAccessBlocked: z.boolean().optional(),
})

/** A file that only the administrator of the machine may write. */
export function policyPath(platform: NodeJS.Platform, variables: Record<string, string | undefined>): string {
  if (platform === 'win32') return join(variables.ProgramData || 'C:\\ProgramData', 'Morvalen', 'policy.json')
  if (platform === 'darwin') return '/Library/Application Support/Morvalen/policy.json'
  return '/etc/morvalen/policy.json'
}

/** What the administrator has laid down for everybody on the machine; null: nothing. */
export function readPolicy(path: string): EnterprisePolicy | null {
  const free = { organization: null, unreadable: false, opencodeBinary: null, networkAccessBlocked: false }
  try {
    return { ...free, ...policyFile.parse(JSON.parse(readFileSync(path, 'utf8'))) }
  } catch (error) {
    const { code = '' } = error as NodeJS.ErrnoException
    // A policy that can't be understood may have meant to forbid the network.
    return ['ENOENT', 'ENOTDIR'].includes(code) ? null : { ...free, unreadable: true, networkAccessBlocked: true }
  }
}
