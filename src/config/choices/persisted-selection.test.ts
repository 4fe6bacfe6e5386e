/*
 * Selects an entry in a store that also holds secrets, then opens the store again on the same test
 * browser: the selected name comes back, the server list and the draft do not.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

vi.mock('../../ui/toast', () => ({ toast: { loading() {}, dismiss() {} } }))

afterEach(() => vi.unstubAllGlobals())

test('over a reload a store keeps which entry is selected, and no secrets', async () => {
  const browser = createTestBrowser()
  const openStore = async () => {
    browser.openWindow()
    return (await import('../catalogues/mcp-config-store')).useMcpConfigStore
  }
  const first = await openStore()
  const server = { name: 'docs', scope: 'user', type: 'remote', headers: { Authorization: 'secret' } } as const
  first.setState({ mcpServers: [server], serversByDirectory: { '/shop': [server] }, mcpDraft: { oauthClientSecret: 'secret' } })
  first.getState().setSelectedMcp('docs')
  // Polled, since the write may come after the setter returns.
  await vi.waitFor(() => expect(browser.readRecord('mcp-config-store')?.state).toEqual({ selectedMcpName: 'docs' }))
  // Looks through all stored values, not just this store's record.
  expect([...browser.values.values()].join()).not.toContain('secret')
  const second = await openStore()
  expect(second.getState()).toMatchObject({ selectedMcpName: 'docs', mcpServers: [], mcpDraft: null })
})
