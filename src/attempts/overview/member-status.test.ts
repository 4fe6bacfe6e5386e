/*
 * Checks how a session's goal and the setting for goals together decide whether a resting attempt
 * counts as finished or still at work.
 */
import { expect, test } from 'vitest'
import { newGoalPatch } from '../../contract/session-goals'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useUIStore } from '../../shell/ui-store'
import { findMemberStatus } from './member-status'

/**
 * Nothing is listed as active, so 'working' has to come from the session's own record.
 */
const activity = { activeSessionIds: new Set<string>(), observedById: new Map(), bySession: new Map() }

test.each([
  ['active', true, 'working'],
  ['active', false, 'finished'],
  ['complete', true, 'finished'],
])('an attempt that rests with its goal %s while goals are on: %s is %s', (status, isOn, expected) => {
  // The setting isn't an argument of the function, so it has to be in the store before the call.
  useUIStore.setState({ sessionGoalEnabled: isOn })
  const goal = { ...newGoalPatch({ id: 'g', objective: 'Bake bread' }), status }
  const session = { id: 'a', outcome: 'succeeded', time: { created: 1, updated: 2, idle: 3 }, metadata: { morvalen: { goal } } }
  expect(findMemberStatus([session as unknown as SessionRecord], activity)).toBe(expected)
})
