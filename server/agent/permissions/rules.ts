import type { PermissionEffect, PermissionRule } from '@opencode/client'
import { matchesWildcards } from '../../../src/lib/wildcards'

/** The last rule that fits a resource decides on it; of several resources the strictest answer counts. */
export function effectOf(rules: PermissionRule[], action: string, resources: string[]): PermissionEffect {
  const effects = (resources.length ? resources : ['*']).map((resource) => effectOfOne(rules, action, resource))
  if (effects.includes('deny')) return 'deny'
  return effects.includes('ask') ? 'ask' : 'allow'
}

function effectOfOne(rules: PermissionRule[], action: string, resource: string): PermissionEffect {
  return rules.findLast((rule) => matchesWildcards(rule.action, action) && matchesWildcards(rule.resource, resource))?.effect ?? 'ask'
}
