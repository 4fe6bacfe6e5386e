/*
 * Checks how the shortcut steps through agent names in both directions, with and without
 * favourites.
 */
import { expect, test } from 'vitest'
import { cycleAgentName } from './cycle-agent-name'

const agents = [
  { name: 'build', mode: 'primary' },
  { name: 'search', mode: 'subagent' },
  { name: 'plan', mode: 'all' },
  { name: 'ask' },
] as const

// The subagent drops out, which leaves build, plan and ask in that order. Favourites follow the
// same order: ask, build and search give build, ask, so build goes on to ask.
test.each([
  ['goes on to the next', 'build', 1, [], 'plan'],
  ['goes round', 'ask', 1, [], 'build'],
  ['goes back', 'build', -1, [], 'ask'],
  ['begins behind the first when the current one is unknown', 'gone', 1, [], 'plan'],
  ['stays among the favourites', 'build', 1, ['ask', 'build', 'search'], 'ask'],
  ['comes to the first favourite', 'plan', 1, ['ask', 'build'], 'build'],
  ['comes to the last favourite', 'plan', -1, ['ask', 'build'], 'ask'],
  ['stays with the only favourite', 'ask', 1, ['ask'], null],
] as const)('%s', (_, current, direction, favourites, expected) => {
  expect(cycleAgentName(agents, current, direction, favourites)).toBe(expected)
})

// The slice holds build and a subagent, so one candidate remains.
test('has nowhere to go with one agent', () => {
  expect(cycleAgentName(agents.slice(0, 2), 'build')).toBeNull()
})
