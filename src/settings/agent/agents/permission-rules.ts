import type { AgentPermissionRule } from '../../../contract/config'
import { isSameContent } from '../../../sync/same-content'

// An agent's permissions are a list of which the last rule that fits decides. The page shows it as choices for each kind of action. Every
// change here touches only the rules it is about: the others keep their place, also those that the page doesn't show.

export type Effect = AgentPermissionRule['effect']

/** `typed`: what the user is making of the resource. It counts once the field is left. */
type EditedRule = AgentPermissionRule & { typed?: string }
export type Rules = readonly EditedRule[]

/** The rule for everything of its kind. */
const isGeneral = ({ resource, typed }: EditedRule) => resource === '*' && typed === undefined

const isPair = (action: string, resource: string) => (rule: EditedRule) => rule.action === action && rule.resource === resource

/** A rule for more kinds than this one. What stands before it doesn't count any more. */
const overrules = (action: string) => (rule: EditedRule) => rule.action !== action && isGeneral(rule) && fits(rule.action, action)

/** Null: the agent says nothing about the kind, or takes it back with a later rule. */
export function effectOf(rules: Rules, action: string): Effect | null {
  const counting = rules.slice(rules.findLastIndex(overrules(action)) + 1)
  return counting.findLast((rule) => rule.action === action && isGeneral(rule))?.effect ?? null
}

/** Where the rules for single resources stand. Of several for the same one the last is shown, since it decides. */
export function listPatterns(rules: Rules, action: string): number[] {
  return rules.flatMap((rule, index) => {
    if (rule.action !== action || isGeneral(rule)) return []
    const isRepeated = rule.typed === undefined && rules.findLastIndex(isPair(action, rule.resource)) > index
    return isRepeated ? [] : [index]
  })
}

/** The kinds that the agent has rules for. "*" isn't one: the rules for it stand beside the choice for everything else. */
export function listActions(rules: Rules): string[] {
  return [...new Set(rules.map(({ action }) => action))].filter((action) => action !== '*')
}

/** Null: the agent says nothing about it any more. */
export function setEffect(rules: Rules, action: string, effect: Effect | null): Rules {
  const isMeant = (rule: EditedRule) => rule.action === action && isGeneral(rule)
  const others = rules.filter((rule) => !isMeant(rule))
  if (effect === null) return others
  if (effectOf(rules, action) !== null) return rules.map((rule) => (isMeant(rule) ? { ...rule, effect } : rule))
  // What is more special has to come later, or it wouldn't count any more: a prohibition for one folder, for instance.
  const general = others.findLastIndex(overrules(action))
  const first = others.findIndex((rule, place) => place > general && overlaps(rule.action, action))
  return others.toSpliced(first < 0 ? others.length : first, 0, { action, resource: '*', effect })
}

/** A new pattern asks until the user says something else: a pattern that is half typed must not allow anything. */
export function addPattern(rules: Rules, action: string): Rules {
  return [...rules, { action, resource: '', effect: 'ask', typed: '' }]
}

export function typePattern(rules: Rules, index: number, typed: string): Rules {
  return rules.map((rule, place) => (place === index ? { ...rule, typed } : rule))
}

export function setPatternEffect(rules: Rules, index: number, effect: Effect): Rules {
  const { action, resource } = rules[index]!
  const isRepeated = isPair(action, resource)
  return rules.map((rule, place) => (place === index || (resource && isRepeated(rule)) ? { ...rule, effect } : rule))
}

export function removePattern(rules: Rules, index: number): Rules {
  const { action, resource } = rules[index]!
  const isRepeated = isPair(action, resource)
  return rules.filter((rule, place) => place !== index && !(resource && isRepeated(rule)))
}

/** "*" would stand for everything, which has a choice of its own. */
export function isRefusedPattern({ typed }: EditedRule): boolean {
  return typed?.trim() === '*'
}

/** The list as it can be saved. What is typed counts, unless it says nothing; then it replaces older rules for the same resource. */
export function finishRules(rules: Rules): AgentPermissionRule[] {
  const finished = rules.map(({ typed = '', ...rule }) => {
    const resource = typed.trim()
    const isTyped = resource !== '' && resource !== '*'
    return { rule: isTyped ? { ...rule, resource } : rule, isTyped }
  })
  return finished.flatMap(({ rule, isTyped }, index) => {
    const isReplaced = finished.some((other, place) => {
      return other.isTyped && (isTyped ? place > index : place !== index) && isPair(rule.action, rule.resource)(other.rule)
    })
    return rule.resource === '' || isReplaced ? [] : [rule]
  })
}

/** What the user made of `seen`, done to the list that is there now. */
export function applyRuleChanges(present: readonly AgentPermissionRule[], seen: Rules, edited: Rules): AgentPermissionRule[] {
  const wanted = finishRules(edited)
  if (isSameContent(present, seen)) return wanted
  const effectIn = (rules: Rules, { action, resource }: AgentPermissionRule) => rules.findLast(isPair(action, resource))?.effect
  const kept = present.flatMap((rule) => {
    const effect = effectIn(wanted, rule)
    if (effect === effectIn(seen, rule)) return [rule]
    return effect ? [{ ...rule, effect }] : []
  })
  const added = wanted.filter((rule) => !seen.some(isPair(rule.action, rule.resource)) && !kept.some(isPair(rule.action, rule.resource)))
  return added.reduce<AgentPermissionRule[]>((rules, rule) => {
    return rule.resource === '*' ? finishRules(setEffect(rules, rule.action, rule.effect)) : [...rules, rule]
  }, kept)
}

const strictness: Record<Effect, number> = { allow: 0, ask: 1, deny: 2 }

/**
 * Stricter rules for single resources that don't count any more because of what is chosen for this kind, which comes after them. `rules`:
 * all that hold for the agent.
 */
export function listOverruled(rules: readonly AgentPermissionRule[], action: string): AgentPermissionRule[] {
  const choice = rules.findLastIndex((rule) => rule.action === action && isGeneral(rule))
  const before = rules.slice(0, Math.max(choice, 0))
  const since = before.findLastIndex((rule) => isGeneral(rule) && fits(rule.action, action)) + 1
  return before.filter((rule, index) => {
    const isLast = rules.findLastIndex(isPair(rule.action, rule.resource)) === index
    const isStricter = strictness[rule.effect] > strictness[rules[choice]!.effect]
    return index >= since && isLast && isStricter && !isGeneral(rule) && overlaps(rule.action, action)
  })
}

/** What applies to everything of a kind by rules of which the last that fits decides. */
export function decideEffect(rules: readonly AgentPermissionRule[], action: string): Effect {
  return rules.findLast((rule) => rule.resource === '*' && fits(rule.action, action))?.effect ?? 'ask'
}

function fits(pattern: string, action: string): boolean {
  return pattern === action || (pattern.endsWith('*') && action.startsWith(pattern.slice(0, -1)))
}

const overlaps = (one: string, other: string) => fits(one, other) || fits(other, one)

/** What would hold without the agent's own rules, which come last. */
export function withoutOwnRules(
  effective: readonly AgentPermissionRule[],
  own: readonly AgentPermissionRule[],
): readonly AgentPermissionRule[] {
  const rest = effective.length - own.length
  return rest >= 0 && isSameContent(effective.slice(rest), own) ? effective.slice(0, rest) : effective
}
