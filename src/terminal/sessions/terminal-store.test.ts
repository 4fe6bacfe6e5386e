/*
 * Matches a single tab against an empty server list and checks its status afterwards: a running or
 * stopping action is lost, while the other rows keep what they had.
 */
import { expect, test } from 'vitest'
import { matchTerminals, newTab, type TerminalTab } from './terminal-store'

test.each<[string, Partial<TerminalTab>, TerminalTab['status']]>([
  ['an action that ran', { actionId: 'serve', status: 'running' }, 'lost'],
  ['one that was being stopped', { actionId: 'serve', status: 'stopping' }, 'lost'],
  ['one that is only starting', { actionId: 'serve', status: 'starting' }, 'starting'],
  ['one that had ended', { actionId: 'serve', status: 'exited' }, 'exited'],
  ['a shell, which tells its end itself', { status: 'running' }, 'running'],
])('a server that was started anew no longer knows %s', (_name, fields, status) => {
  // The fields are spread last, so a row without an actionId keeps newTab's null and is treated as
  // a shell.
  const tab = newTab({ label: 'Serve', terminalId: 'earlier', ...fields })
  expect(matchTerminals({ tabs: [tab], activeTabId: tab.id }, []).tabs[0]?.status).toBe(status)
})
