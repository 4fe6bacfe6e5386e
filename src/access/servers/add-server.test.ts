import { afterEach, expect, test, vi } from 'vitest'
import { toBase64Url } from '../../lib/base64url'
import { hashToken, proveToken } from '../../lib/token-proof'
import { type DesktopHost, readDesktopHosts, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { installDesktopShell } from '../../runtime/hosts/test-desktop-shell'
import { installPhone } from '../../runtime/hosts/test-phone'
import { saveServerByAddress, saveServerByLink } from './add-server'

afterEach(() => vi.unstubAllGlobals())

const relay = { relayUrl: 'wss://relay.test', serverId: 'desk', hostEncPubJwk: { kty: 'EC', crv: 'P-256', x: 'x', y: 'y' } } as const
const there = 'http://10.0.0.1:4780'
const saved: DesktopHost = {
  id: 'a',
  label: 'Desk',
  url: there,
  apiUrl: there,
  clientToken: 'secret',
  requestHeaders: { 'x-key': 'k' },
  serverId: 'desk',
  otherUrls: ['http://10.0.0.3'],
}

/** `by`: the saved server that the form changes, else one is added. */
test.each<[string, { answers: string | null; address: string; by?: DesktopHost }, object]>([
  ['a new name, far from home', { answers: null, address: there, by: saved }, saved],
  ['the same server once more', { answers: 'desk', address: there }, saved],
  [
    'it by an address that it has named',
    { answers: 'desk', address: 'http://10.0.0.3' },
    { ...saved, url: 'http://10.0.0.3', apiUrl: 'http://10.0.0.3', otherUrls: [there] },
  ],
  [
    'one whose address another server has by now',
    { answers: 'other', address: there },
    { id: 'a', label: 'Desk', url: there, apiUrl: there, serverId: 'other' },
  ],
  [
    'another address',
    { answers: 'desk', address: 'http://10.0.0.2', by: saved },
    { ...saved, url: 'http://10.0.0.2', apiUrl: 'http://10.0.0.2', otherUrls: [there, 'http://10.0.0.3'] },
  ],
  [
    'the address of another server',
    { answers: 'other', address: 'http://10.0.0.2', by: saved },
    { id: 'a', label: 'Desk', url: 'http://10.0.0.2', apiUrl: 'http://10.0.0.2', serverId: 'other' },
  ],
  [
    'another address of a server with a relay',
    { answers: 'desk', address: 'http://10.0.0.2', by: { ...saved, relay } },
    { ...saved, relay, url: 'http://10.0.0.2', apiUrl: 'http://10.0.0.2', otherUrls: [there, 'http://10.0.0.3'] },
  ],
])('saving %s keeps its secrets for the server that they belong to', async (_name, { answers, address, by }, expected) => {
  const shell = installDesktopShell({ hosts: [by ?? saved], defaultHostId: 'local' })
  vi.stubGlobal('fetch', async () =>
    answers === null ? Promise.reject(new TypeError('Failed to fetch')) : Response.json({ serverId: answers }),
  )
  expect(await saveServerByAddress(address, '', () => true, { known: by })).toMatchObject({ kind: 'saved', host: expected })
  const [host] = shell.config.hosts as DesktopHost[]
  expect(host?.clientToken).toBe('clientToken' in expected ? 'secret' : undefined)
  expect(host?.requestHeaders).toEqual('requestHeaders' in expected ? saved.requestHeaders : undefined)
  shell.remove()
})

test('a server that is added in place of a lost one does not get its name', async () => {
  const shell = installDesktopShell({ hosts: [saved], defaultHostId: 'a' })
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'other' }))
  const answer = await saveServerByAddress('http://10.0.0.2', 'Desk', () => true, { known: saved, isLost: true })
  expect(answer).toMatchObject({ kind: 'saved', host: { label: '10.0.0.2' } })
  shell.remove()
})

test.each([
  ['follows it', true],
  ['may not follow it', false],
])('a server that sends on to https is saved there, also where the page %s', async (_name, mayFollow) => {
  const shell = installDesktopShell({ hosts: [], defaultHostId: 'local' })
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    const isSafe = address.startsWith('https:')
    // No browser's rules hold the shell.
    const isOfPage = init?.credentials === 'omit'
    if (isOfPage && !isSafe && !mayFollow) throw new TypeError('Failed to fetch')
    return Object.defineProperties(Response.json({ serverId: 'desk' }), {
      redirected: { value: !isSafe },
      url: { value: address.replace('http:', 'https:') },
    })
  })
  expect(await saveServerByAddress('desk.example', '', () => true)).toMatchObject({
    kind: 'saved',
    host: { url: 'https://desk.example', apiUrl: 'https://desk.example' },
  })
  shell.remove()
})

test.each<[string, string, object[]]>([
  ['moved', 'secret', [{ id: 'a', url: 'http://10.0.0.7', clientToken: 'new', requestHeaders: saved.requestHeaders }]],
  ['only named by a stranger', 'guessed', [{ url: 'http://10.0.0.7', clientToken: 'new' }, saved]],
])('the link of a server that was %s changes what it may', async (_name, knownToken, expected) => {
  const shell = installDesktopShell({ hosts: [saved], defaultHostId: 'local' })
  for (const address of [there, ...saved.otherUrls!]) shell.away.add(address)
  vi.stubGlobal('fetch', async (_address: string, init?: RequestInit) => {
    if (init?.method !== 'POST') return Response.json({ serverId: 'desk' })
    const { challenge } = JSON.parse(String(init.body)) as { challenge: string }
    return Response.json({
      clientToken: 'new',
      server: { serverId: 'desk', label: 'desk' },
      proof: proveToken(hashToken(knownToken), challenge),
    })
  })
  const payload = { v: 2, pairingId: 'p', secret: 's', fingerprint: 'desk', candidates: [{ type: 'lan', url: 'http://10.0.0.7' }] }
  const link = `morvalen://connect?v=2&p=${toBase64Url(new TextEncoder().encode(JSON.stringify(payload)))}`
  expect(await saveServerByLink(link, () => true)).toMatchObject({ kind: 'saved' })
  expect(shell.config.hosts).toMatchObject(expected)
  const [added] = shell.config.hosts as DesktopHost[]
  expect(added!.requestHeaders).toEqual(knownToken === 'secret' ? saved.requestHeaders : undefined)
  shell.remove()
})

test('a phone that is let in again by a code keeps its entry for the server, and gives the token to none that only names the same id', async () => {
  installPhone(async () => ({ status: 200, data: { serverId: 'desk' } }))
  await saveDesktopHost({ ...saved, otherUrls: [] })
  await saveDesktopHost({ id: 'b', label: 'desk.local', url: 'http://desk.local', apiUrl: 'http://desk.local', serverId: 'desk' })
  vi.stubGlobal('fetch', async (_address: string, init?: RequestInit) =>
    Response.json(init?.method === 'POST' ? { clientToken: 'new', server: { serverId: 'desk', label: 'desk' } } : { serverId: 'desk' }),
  )
  const payload = { v: 2, pairingId: 'p', secret: 's', fingerprint: 'desk', candidates: [{ type: 'lan', url: there }] }
  await saveServerByLink(`morvalen://connect?v=2&p=${toBase64Url(new TextEncoder().encode(JSON.stringify(payload)))}`, () => true)
  const { hosts } = await readDesktopHosts()
  expect(hosts.map(({ id, clientToken }) => [id, clientToken])).toEqual([
    ['b', undefined],
    ['a', 'new'],
  ])
})

test('the link of a tunnel gives the window a token, and is not saved itself', async () => {
  const shell = installDesktopShell({ hosts: [], defaultHostId: 'local' })
  let isValid = true
  vi.stubGlobal('fetch', async (address: string, init?: RequestInit) => {
    if (init?.method !== 'POST') return Response.json({ serverId: 'desk' })
    return isValid && address.endsWith('?token=secret')
      ? Response.json({ clientToken: 'guest' })
      : Response.json({ error: 'Over' }, { status: 410 })
  })
  const save = () => saveServerByLink('https://desk.example/auth/tunnel?token=secret', () => true)
  expect(await save()).toMatchObject({ kind: 'saved', host: { url: 'https://desk.example', clientToken: 'guest' } })
  isValid = false
  expect(await save()).toMatchObject({ kind: 'problem' })
  expect(JSON.stringify(shell.config.hosts)).not.toContain('secret')
  shell.remove()
})
