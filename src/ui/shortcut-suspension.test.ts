/*
 * Checks with two overlapping holders that shortcuts stay suspended until both have let go.
 */
import { expect, test } from 'vitest'
import { createShortcutSuspension } from './shortcut-suspension'

test('shortcuts come back with the last holder, and each holder lets go once', () => {
  const suspension = createShortcutSuspension()
  const start = suspension.getVersion()
  const releaseMenu = suspension.suspend()
  const releaseSelect = suspension.suspend()
  releaseMenu()
  // Must not count for the select: the holders go from 2 to 1 and stay there.
  releaseMenu()
  expect(suspension.isSuspended()).toBe(true)
  // The version was 0 at the start, is 2 here and becomes 3 with the last release.
  const during = suspension.getVersion()
  releaseSelect()
  expect(suspension.isSuspended()).toBe(false)
  // A shortcut half typed before or during the suspension is void afterwards.
  expect(new Set([start, during, suspension.getVersion()]).size).toBe(3)
})
