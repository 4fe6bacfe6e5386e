/*
 * Checks both directions between an address and the window: what a search string opens, and what
 * the window's state writes back into one.
 */
import { expect, test } from 'vitest'
import { isLocationInSync, readDeepLink, writeSearch } from './deep-link'

const nothing = { sessionId: null, messageId: null, settingsPage: null, tab: null, diffFile: null }

// A message without its session opens nothing, and `%20` is trimmed to nothing, so both give null.
// An escaped `%26` stays part of the file's name instead of starting another parameter.
test.each([
  ['', null],
  ['?surface=desktop&message=msg_1', null],
  ['?session=%20', null],
  ['?tab=everything', null],
  ['?session=ses_1&message=msg_1', { ...nothing, sessionId: 'ses_1', messageId: 'msg_1' }],
  ['?settings=skills.installed', { ...nothing, settingsPage: 'skills.installed' }],
  ['?tab=files', { ...nothing, tab: 'file' }],
  ['?tab=plugin:board&diff=src/a%26b.ts', { ...nothing, tab: 'plugin:board', diffFile: 'src/a&b.ts' }],
])('an address with %j opens %j', (search, link) => {
  expect(readDeepLink(search)).toEqual(link)
})

const forced = '?surface=desktop'

// The window's own parameters are all dropped before the state is written, while a foreign one
// such as `surface` survives.
test.each([
  { state: { sessionId: null, isSettingsOpen: false }, search: '?session=ses_1&message=msg_1&tab=git&diff=a', written: '' },
  { state: { sessionId: 'ses_2', isSettingsOpen: false }, search: '', written: '?session=ses_2' },
  { state: { sessionId: 'ses_2', isSettingsOpen: true }, search: forced, written: `${forced}&session=ses_2&settings=chat` },
])('$search becomes $written', ({ state, search, written }) => {
  const shown = { ...state, settingsPage: 'chat' }
  expect(writeSearch(shown, search)).toBe(written)
  // Every case has to start out of step with its state, or the check after writing would prove
  // nothing.
  expect(isLocationInSync(shown, search)).toBe(false)
  expect(isLocationInSync(shown, written)).toBe(true)
})
