/*
 * Tries plain Enter, Enter with Control and Enter with Shift against each set of facts; only the
 * answer for the plain press differs between the rows.
 */
import { expect, test } from 'vitest'
import { doesEnterSend } from './composer-keys'

const plain = { shiftKey: false, ctrlKey: false, metaKey: false, altKey: false }
/**
 * While enterToSendConfigured is false, enterToSend has no say, so these facts let a plain Enter
 * send.
 */
const usual = { isMobile: false, isExpanded: false, enterToSend: false, enterToSendConfigured: false }

test.each([
  ['by default', {}, true],
  ['when the user has switched that off', { enterToSendConfigured: true }, false],
  ['in focus mode', { isExpanded: true }, false],
  ['on a phone', { isMobile: true, enterToSend: true, enterToSendConfigured: true }, false],
])('Enter %s; with Control it always sends, with Shift never', (_where, facts, sends) => {
  const keys = [plain, { ...plain, ctrlKey: true }, { ...plain, shiftKey: true }]
  expect(keys.map((key) => doesEnterSend(key, { ...usual, ...facts }))).toEqual([sends, true, false])
})
