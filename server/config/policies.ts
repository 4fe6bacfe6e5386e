import { matchesWildcards } from '../../src/lib/wildcards'
import { recordAt, type Values } from './editing/differences'
import type { ConfigDocument } from './editing/documents'

type Policy = { action: string; resource: string; effect: string }

/** Of the policies that fit a name the last one decides. They stand in one of two lists, the first of which older versions of OpenCode don't know. */
export function readPolicies(documents: ConfigDocument[], action: 'mcp.use' | 'skill.use'): (name: string) => boolean {
  const listsOf = (config: Values) => [config.policies, recordAt(config, 'experimental').policies]
  const policies = documents
    .toReversed()
    .flatMap(({ config }) => listsOf(config).flatMap((list) => (Array.isArray(list) ? (list as Partial<Policy>[]) : [])))
    .filter((policy) => policy?.action === action)
  return (name) => policies.findLast(({ resource }) => matchesWildcards(String(resource), name))?.effect === 'deny'
}
