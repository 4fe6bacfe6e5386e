/*
 * Checks what sanitizeSettingsRecord makes of raw records: bad entries are dropped one by one,
 * while null and empty lists survive as values.
 */
import { expect, test } from 'vitest'
import { sanitizeSettingsRecord } from './setting-bindings'

const command = (name: string) => ({ type: 'command' as const, name })
const project = { id: 'a', path: '/a' }

// For the starters "plan-feature" and "debug", "craft-goal" goes in behind the first and
// "schedule-task" behind that, which leaves "debug" last. With both flags set, nothing is added,
// so a removed starter stays away.
test.each([
  ['no object', ['x'], null],
  ['unknown keys and values in a wrong form', { gitmojiEnabled: 'yes', inputHistoryLimit: 5, other: 1 }, {}],
  ['one malformed entry of a list', { projects: [project, { path: 3 }] }, { projects: [project] }],
  [
    'values that are empty on purpose',
    { tunnelBootstrapTtlMs: null, usageDropdownProviders: [] },
    { tunnelBootstrapTtlMs: null, usageDropdownProviders: [] },
  ],
  [
    'starters stored before the newest ones came',
    { draftStarters: [command('plan-feature'), command('debug')] },
    { draftStarters: ['plan-feature', 'craft-goal', 'schedule-task', 'debug'].map(command) },
  ],
  [
    'starters that the user removed since',
    { draftStarters: [command('debug')], draftStartersCraftGoalAdded: true, draftStartersScheduleTaskAdded: true },
    { draftStarters: [command('debug')], draftStartersCraftGoalAdded: true, draftStartersScheduleTaskAdded: true },
  ],
])('reads a record with %s', (_name, raw, expected) => {
  expect(sanitizeSettingsRecord(raw)).toEqual(expected)
})
