import { expect, test } from 'vitest'
import { formatCommandLabel, sanitizeDraftPresetRefs } from './draft-presets'

test.each([
  ['/plan-feature', 'Plan feature'],
  ['/catch_up--now', 'Catch up now'],
  ['/', '/'],
])('the command %s is labelled %s', (name, label) => {
  expect(formatCommandLabel(name)).toBe(label)
})

test('stored starters are read once each', () => {
  const commands = [{ type: 'command', name: ' a ' }, { type: 'command', name: 'a' }]
  const stored = [...commands, { type: 'skill', name: 'a' }, { type: 'x', name: 'b' }, { type: 'skill', name: ' ' }, null]
  expect(sanitizeDraftPresetRefs(stored)).toEqual([{ type: 'command', name: 'a' }, { type: 'skill', name: 'a' }])
  expect(sanitizeDraftPresetRefs({})).toEqual([])
})
