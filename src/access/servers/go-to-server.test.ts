/*
 * Checks that connectByLink saves a server without moving the window when the user leaves while
 * the link is being redeemed.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { toBase64Url } from '../../lib/base64url'
import { getRuntimeKey, setRuntimeEndpoint } from '../../runtime/endpoint'
import { installDesktopShell } from '../../runtime/hosts/test-desktop-shell'
import { connectByLink } from './go-to-server'

test('a link that somebody has used up before going elsewhere leaves its server in the list, and the window where it is', async () => {
  const shell = installDesktopShell()
  onTestFinished(() => {
    shell.remove()
    vi.unstubAllGlobals()
  })
  let isOnScreen = true
  vi.stubGlobal('fetch', async (_address: string, init?: RequestInit) => {
    if (init?.method !== 'POST') return Response.json({ serverId: 'desk' })
    // The user leaves just as the link is used up. It can't be redeemed again, so the server has
    // to be saved regardless.
    isOnScreen = false
    return Response.json({ clientToken: 'new', server: { serverId: 'desk', label: 'Desk' } })
  })
  setRuntimeEndpoint({ apiBaseUrl: 'http://here.test', runtimeKey: 'local' })
  const payload = { v: 2, pairingId: 'p', secret: 's', fingerprint: 'desk', candidates: [{ type: 'lan', url: 'http://desk.test' }] }
  const link = `morvalen://connect?v=2&p=${toBase64Url(new TextEncoder().encode(JSON.stringify(payload)))}`
  // Null means that there is no problem to show, not that the window has moved; the runtime key
  // below tells that.
  expect(await connectByLink(link, () => isOnScreen)).toBeNull()
  expect(shell.config.hosts).toMatchObject([{ label: 'Desk', clientToken: 'new' }])
  expect(getRuntimeKey()).toBe('local')
})
