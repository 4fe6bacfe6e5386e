import type { PermissionEffect, PermissionRule } from '@opencode-ai/client'

/** The last rule that fits a resource decides on it; of several resources the strictest answer counts. */
export function effectOf(rules: PermissionRule[], action: string, resources: string[]): PermissionEffect {
  const effects = (resources.length ? resources : ['*']).map((resource) => effectOfOne(rules, action, resource))
  if (effects.includes('deny')) return 'deny'
  return effects.includes('ask') ? 'ask' : 'allow'
}

function effectOfOne(rules: PermissionRule[], action: string, resource: string): PermissionEffect {
  return rules.findLast((rule) => matches(rule.action, action) && matches(rule.resource, resource))?.effect ?? 'ask'
}

/** `*` stands for any text and `?` for one character. Compared step by step, so that no pattern can take long. */
export function matches(pattern: string, text: string): boolean {
  let at = 0
  let place = 0
  let star = -1
  let resume = 0
  while (at < text.length) {
    if (pattern[place] === '*') {
      star = place++
      resume = at
    } else if (place < pattern.length && (pattern[place] === '?' || pattern[place] === text[at])) {
      place++
      at++
    } else if (star >= 0) {
      place = star + 1
      at = ++resume
    } else return false
  }
  while (pattern[place] === '*') place++
  return place === pattern.length
}
