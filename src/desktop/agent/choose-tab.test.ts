/*
 * Fixes the order of preference by which a tab is chosen for an agent, and what the agent is told
 * about the tabs. Each case builds tabs with `tab` and compares ids, so a row shows only the
 * fields that decide it.
 */
import { expect, it } from 'vitest'
import { chooseTab, type KnownTab, listTabs, sayNoTab, type TabContext } from './choose-tab'

/**
 * By default a loaded, unseen tab of `/work` that belongs to no session.
 */
const tab = (id: string, more: Partial<KnownTab> = {}): KnownTab => {
  return {
    id,
    directoryKey: '/work',
    ownerSessionId: null,
    url: `http://localhost/${id}`,
    title: '',
    isLive: true,
    isSeen: false,
    touchedAt: 0,
    ...more,
  }
}
const mine = { ownerSessionId: 'me' }
const me = { sessionId: 'me', directoryKey: '/work' }
const atWork = { ...me, workedIn: { id: 'own', directoryKey: '/work' } }

// A row holds the case's name, the tabs, the context and the expected id; undefined means that no
// tab may be chosen. Where `touchedAt` is 9, the more recently touched tab must still lose to one
// that is seen or loaded.
it.each<[string, KnownTab[], TabContext, string | undefined]>([
  ['its own tab before the one that the user looks at', [tab('users', { isSeen: true }), tab('own', mine)], me, 'own'],
  ['of its own tabs the one that is seen', [tab('new', { ...mine, touchedAt: 9 }), tab('seen', { ...mine, isSeen: true })], me, 'seen'],
  [
    'the tab that it is at work in, although the user looks at another one',
    [tab('seen', { ...mine, isSeen: true }), tab('own', mine)],
    atWork,
    'own',
  ],
  ['of its own tabs the one that is loaded', [tab('asleep', { ...mine, touchedAt: 9, isLive: false }), tab('loaded', mine)], me, 'loaded'],
  ['the tab that the user looks at, without one of its own', [tab('behind'), tab('seen', { isSeen: true })], me, 'seen'],
  ["not the user's tab in another project", [tab('seen', { isSeen: true, directoryKey: '/other' })], me, undefined],
  ["not another agent's tab", [tab('theirs', { isSeen: true, ownerSessionId: 'other' })], me, undefined],
  [
    'any tab of the folder for a call out of a script',
    [tab('one'), tab('two', { touchedAt: 1 })],
    { sessionId: null, directoryKey: '/work' },
    'two',
  ],
])('works in %s', (_what, tabs, context, chosen) => {
  expect(chooseTab(tabs, context)?.id).toBe(chosen)
})

it('tells the agent of the tabs around it, and not of those in other projects', () => {
  // Tab "b" is listed despite its other folder, because the session owns it; "c" has neither the
  // folder nor the owner. `toMatchObject` also compares the array's length, so a listed "c" would
  // fail.
  const tabs = [tab('a', { title: 'Bakery' }), tab('b', { ...mine, directoryKey: '/elsewhere' }), tab('c', { directoryKey: '/elsewhere' })]
  expect(listTabs(tabs, me)).toMatchObject([
    { id: 'a', owner: 'user', active: false },
    { id: 'b', owner: 'you', active: true },
  ])
  // The `s` flag lets `.*` run across line breaks, and `$` demands that the tab's line ends the
  // message.
  expect(sayNoTab([tabs[0]!], me)).toMatch(/Nothing was changed\..*\n- a: Bakery \(opened by user\)$/s)
})
