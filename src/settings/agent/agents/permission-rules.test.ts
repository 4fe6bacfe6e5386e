/*
 * Checks the changes to an agent's rule list by means of short text lines: read turns lines into
 * rules, the change under test runs on them, and write finishes the result and turns it back into
 * lines. Whole lists are compared, so a rule that moves or gets lost fails a test just as a wrong
 * effect does. One test also asks the server's own deciding function, which ties the order made
 * here to what the rules then do.
 */
import { describe, expect, test } from 'vitest'
import { effectOf as decide } from '../../../../server/agent/permissions/rules'
import type { AgentPermissionRule } from '../../../contract/config'
import {
  addPattern,
  applyRuleChanges,
  effectOf,
  finishRules,
  listOverruled,
  listPatterns,
  removePattern,
  type Rules,
  setEffect,
  setPatternEffect,
  typePattern,
} from './permission-rules'

/** "shell git * = allow" */
function read(...lines: string[]): AgentPermissionRule[] {
  return lines.map((line) => {
    // The resource takes everything up to the last " = ", spaces included: "shell git * = allow"
    // gives "shell", "git *" and "allow". A line in another form matches nothing and throws here.
    const [, action = '', resource = '', effect] = /^(\S+) (.+) = (\w+)$/.exec(line)!
    return { action, resource, effect: effect as AgentPermissionRule['effect'] }
  })
}
/**
 * Finishing comes first, so typed text has become the resource and an empty pattern is gone before
 * lists are compared.
 */
const write = (rules: Rules) => finishRules(rules).map(({ action, resource, effect }) => `${action} ${resource} = ${effect}`)

/**
 * The indexes in the table below count on this order: 3 and 5 are the same pattern, 4 is "own x",
 * and an added pattern gets 6.
 */
const present = ['* * = ask', '* /etc/* = deny', 'shell * = ask', 'shell git * = allow', 'own x = deny', 'shell git * = deny']

test.each<[string, (rules: Rules) => Rules, string[]]>([
  ['nothing', (rules) => rules, present],
  ['the default', (rules) => setEffect(rules, '*', 'allow'), ['* * = allow', ...present.slice(1)]],
  ['a kind', (rules) => setEffect(rules, 'shell', null), present.filter((line) => line !== 'shell * = ask')],
  ['a kind that has only patterns', (rules) => setEffect(rules, 'own', 'allow'), present.toSpliced(1, 0, 'own * = allow')],
  ['a new kind', (rules) => setEffect(rules, 'read', 'deny'), present.toSpliced(1, 0, 'read * = deny')],
  // Both rules are one line of the page.
  ['a repeated pattern', (rules) => setPatternEffect(rules, 5, 'ask'), present.with(3, 'shell git * = ask').with(5, 'shell git * = ask')],
  ['a removed pattern', (rules) => removePattern(rules, 5), [...present.slice(0, 3), 'own x = deny']],
  ['a typed pattern', (rules) => typePattern(rules, 4, ' y '), present.with(4, 'own y = deny')],
  ['a new pattern', (rules) => typePattern(addPattern(rules, 'read'), 6, '*.env'), [...present, 'read *.env = ask']],
  ['an empty one', (rules) => addPattern(rules, 'read'), present],
  ['one for everything', (rules) => typePattern(addPattern(rules, 'own'), 6, '*'), present],
  ['one that is there', (rules) => typePattern(addPattern(rules, 'own'), 6, 'x'), [...present.toSpliced(4, 1), 'own x = ask']],
])('a change of %s leaves all other rules in their place', (_name, change, expected) => {
  expect(write(change(read(...present)))).toEqual(expected)
})

test('the default comes first, and a pattern is shown once', () => {
  expect(write(setEffect(read('shell * = deny'), '*', 'allow'))).toEqual(['* * = allow', 'shell * = deny'])
  expect(listPatterns(read(...present), 'shell')).toEqual([5])
})

test('a rule counts only when no later one for more kinds overrules it', () => {
  const rules = read('edit * = deny', 'edit x = allow', '* * = allow', 'edit y = ask')
  // Only what follows "* * = allow" counts, and "edit y" there is no choice for the whole kind.
  expect(effectOf(rules, 'edit')).toBeNull()
  const changed = setEffect(rules, 'edit', 'deny')
  // The old "edit *" is taken out and put in again behind "* *", but before "edit y", which would
  // lose its effect otherwise.
  expect(write(changed)).toEqual(['edit x = allow', '* * = allow', 'edit * = deny', 'edit y = ask'])
  expect(effectOf(changed, 'edit')).toBe('deny')
})

test('a choice for a kind lifts no prohibition of the agent, and names those of everybody that it does', () => {
  const general = read('* * = allow', 'read *.env = ask', 'shell * = ask', 'shell git push * = deny', 'shell ls * = allow')
  const own = read('* /etc/* = deny', 'shell rm * = deny')
  const chosen = setEffect(setEffect(own, 'shell', 'allow'), 'read', 'allow')
  const all = [...general, ...finishRules(chosen)]
  const effects = [
    ['read', '/etc/passwd'],
    ['shell', 'rm x'],
    ['read', '.env'],
    ['shell', 'git push x'],
  ]
  // Both choices were put before the agent's two prohibitions, which therefore still decide, but
  // they come after all the general rules.
  expect(effects.map(([action, resource]) => decide(all, action!, [resource!]))).toEqual(['deny', 'deny', 'allow', 'allow'])
  expect(listOverruled(all, 'read')).toEqual(read('read *.env = ask'))
  expect(listOverruled(all, 'shell')).toEqual(read('shell git push * = deny'))
  expect(listOverruled(all, 'edit')).toEqual([])
})

describe('when somebody else has changed the rules meanwhile', () => {
  const seen = read('shell * = ask', 'shell git * = allow')
  test.each<[string, Rules, string[], string[]]>([
    ['theirs stay', setEffect(seen, 'shell', 'deny'), ['edit * = ask', 'shell * = ask'], ['edit * = ask', 'shell * = deny']],
    ['what the user removed goes', removePattern(seen, 1), ['shell git * = allow', 'read * = ask'], ['read * = ask']],
    ['what the user added comes in', setEffect(seen, 'edit', 'deny'), ['edit x = ask'], ['edit * = deny', 'edit x = ask']],
  ])('%s', (_name, edited, now, expected) => {
    // A rule that only the others dropped isn't brought back: in the second case "shell * = ask"
    // was seen, is missing now, and stays away.
    expect(write(applyRuleChanges(read(...now), seen, edited))).toEqual(expected)
  })
})
