/*
 * Saves servers by address and by link, then compares the saved list with what should be in it. A
 * desktop test installs a shell whose config.hosts is that list; the phone test reads it back
 * through readDesktopHosts. The stubbed fetch decides which serverId answers, so the same address
 * can belong to the known server in one case and to another in the next. Shell or phone has to be
 * installed before anything is saved.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { toBase64Url } from '../../lib/base64url'
import { hashToken, proveToken } from '../../lib/token-proof'
import { writeHostGlobal } from '../../runtime/host-globals'
import { type DesktopHost, readDesktopHosts, saveDesktopHost } from '../../runtime/hosts/desktop-hosts'
import { installDesktopShell } from '../../runtime/hosts/test-desktop-shell'
import { installPhone } from '../../runtime/hosts/test-phone'
import { saveServerByAddress, saveServerByLink } from './add-server'

// Takes the stubbed fetch back even after a test that fails, so that the next one doesn't get its
// answers.
afterEach(() => vi.unstubAllGlobals())

const relay = { relayUrl: 'wss://relay.test', serverId: 'desk', hostEncPubJwk: { kty: 'EC', crv: 'P-256', x: 'x', y: 'y' } } as const
const there = 'http://10.0.0.1:4780'
/**
 * That otherUrls is set matters on the desktop: saveServerByAddress keeps former addresses there
 * only for an entry that has such a list already.
 */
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

const at = (address: string) => ({ url: address, apiUrl: address })
const another = 'http://10.0.0.2'
/**
 * A new entry needs an id other than 'a'. saveServerByAddress doesn't set addedAt, it is added on
 * the way into the list, so only its type is checked.
 */
const own = { id: expect.not.stringMatching(/^a$/), addedAt: expect.any(Number) }
/** Without token and headers. */
const stranger = (address: string, label = 'Desk') => ({ ...own, label, ...at(address), serverId: 'other' })

/** `edited`: the form changes the saved server, else one is added. */
test.each<[string, { answers: string | null; address: string; edited?: DesktopHost }, object[]]>([
  ['a new name, far from home', { answers: null, address: there, edited: saved }, [saved]],
  ['the same server once more', { answers: 'desk', address: there }, [saved]],
  [
    'it by an address that it has named',
    { answers: 'desk', address: 'http://10.0.0.3' },
    [{ ...saved, ...at('http://10.0.0.3'), otherUrls: [there] }],
  ],
  ['one whose address another server has by now', { answers: 'other', address: there }, [stranger(there, '10.0.0.1:4780'), saved]],
  [
    'another address',
    { answers: 'desk', address: another, edited: saved },
    [{ ...saved, ...at(another), otherUrls: [there, 'http://10.0.0.3'] }],
  ],
  ['the address of another server', { answers: 'other', address: another, edited: saved }, [stranger(another)]],
  [
    'another address of a server with a relay',
    { answers: 'desk', address: another, edited: { ...saved, relay } },
    [{ ...saved, relay, ...at(another), otherUrls: [there, 'http://10.0.0.3'] }],
  ],
])('saving %s changes no other entry, and keeps its secrets for their server', async (_name, { answers, address, edited }, expected) => {
  // The edited entry is looked up in the list by its id, so the row with a relay has to begin with
  // its own variant there.
  const shell = installDesktopShell({ hosts: [edited ?? saved], defaultHostId: 'a' })
  // Null stands for a failing network. The first row is saved all the same: its address is one of
  // the edited entry's own, so nothing is probed.
  vi.stubGlobal('fetch', async () =>
    answers === null ? Promise.reject(new TypeError('Failed to fetch')) : Response.json({ serverId: answers }),
  )
  expect(await saveServerByAddress(address, '', () => true, { known: edited })).toMatchObject({ kind: 'saved' })
  // Added entries come first. Where another server answers for an edited entry, the new one
  // replaces it, and toEqual fails if the old clientToken or requestHeaders came along.
  expect(shell.config.hosts).toEqual(expected)
  // Windows begin with whoever is in the place of the former one.
  expect((shell.config.hosts as DesktopHost[]).some(({ id }) => id === shell.config.defaultHostId)).toBe(true)
  shell.remove()
})

test('a server that is saved already gets another address, or a second entry without its secrets, only where the user says so', async () => {
  const shell = installDesktopShell({ hosts: [saved], defaultHostId: 'a' })
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'desk' }))
  const save = (details = {}) => saveServerByAddress(another, '', () => true, details)
  expect(await save()).toMatchObject({ kind: 'problem', double: { host: saved, isThere: false } })
  expect(shell.config.hosts).toEqual([saved])
  // isSeparate skips the search for a double. No entry has this address either, so the new one has
  // nothing to take a token from.
  await save({ isSeparate: true })
  expect(shell.config.hosts).toEqual([{ ...own, label: '10.0.0.2', ...at(another), serverId: 'desk' }, saved])
  shell.config.hosts = [saved]
  // Its form was opened before anybody knew who answers there.
  await save({ known: { ...saved, serverId: undefined } })
  // The entry is looked up again by its id 'a', and the serverId in the list matches the answer.
  // Its address changes, and the two former ones become otherUrls.
  expect(shell.config.hosts).toEqual([{ ...saved, ...at(another), otherUrls: [there, 'http://10.0.0.3'] }])
  shell.remove()
})

test('this computer is not saved as another server', async () => {
  const shell = installDesktopShell({ hosts: [saved], defaultHostId: 'a' })
  // The local origin gets the same answer from the stubbed fetch as the typed address, and by the
  // equal ids isThisComputer recognises its own server.
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', 'http://127.0.0.1:4780')
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'own' }))
  // isSeparate waives only the question about doubles. The check for this computer comes before
  // that and still refuses.
  expect(await saveServerByAddress(another, '', () => true, { isSeparate: true })).toMatchObject({ kind: 'problem' })
  expect(shell.config.hosts).toEqual([saved])
  // afterEach takes back only what vi has stubbed, so this global is cleared by hand, or later
  // tests would have a local origin too.
  writeHostGlobal('__MORVALEN_LOCAL_ORIGIN__', undefined)
  shell.remove()
})

test('a port that led to a machine behind SSH is no sign of it', async () => {
  // This entry has no serverId, so it could be matched by its address alone, and whoever answers
  // at the port now would inherit its token. sshForwarded takes it out of the comparison.
  const attic = { id: 'attic', label: 'Attic', ...at('http://localhost:4001'), clientToken: 'secret', sshForwarded: true }
  const shell = installDesktopShell({ hosts: [attic], defaultHostId: 'local' })
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'desk' }))
  await saveServerByAddress('localhost:4001', '', () => true)
  expect(shell.config.hosts).toEqual([{ ...own, label: 'localhost:4001', ...at(attic.url), serverId: 'desk' }, attic])
  shell.remove()
})

test.each<[string, string, string, object[]]>([
  ['another one', 'other', another, [stranger(another, '10.0.0.2'), saved]],
  ['another one at its address', 'other', there, [stranger(there, '10.0.0.1:4780'), saved]],
  ['the same one elsewhere', 'desk', another, [{ ...saved, ...at(another), otherUrls: [there, 'http://10.0.0.3'] }]],
])('where a server was lost and %s is found, each keeps what is its own', async (_name, answers, address, expected) => {
  const shell = installDesktopShell({ hosts: [saved], defaultHostId: 'a' })
  vi.stubGlobal('fetch', async () => Response.json({ serverId: answers }))
  // With isLost the known entry isn't edited; it is only a candidate, taken when its serverId is
  // the one that answers. The label equals that of the known entry, so it counts as filled in by
  // the form, and a stranger is called by its address instead.
  expect(await saveServerByAddress(address, 'Desk', () => true, { known: saved, isLost: true })).toMatchObject({ kind: 'saved' })
  expect(shell.config.hosts).toEqual(expected)
  shell.remove()
})

test('whoever types the address of another saved server in place of a lost one goes on with that entry', async () => {
  const study = { ...saved, id: 'b', label: 'Study', ...at(another), serverId: 'other', otherUrls: [] }
  const shell = installDesktopShell({ hosts: [saved, study], defaultHostId: 'a' })
  vi.stubGlobal('fetch', async () => Response.json({ serverId: 'other' }))
  // Saved entries with the typed address are tried before the known one, and 'Study' is there. As
  // 'Desk' is just the label of the known entry, it doesn't rename the other.
  const answer = await saveServerByAddress(another, 'Desk', () => true, { known: saved, isLost: true })
  expect(answer).toMatchObject({ kind: 'saved', host: study })
  expect(shell.config.hosts).toEqual([saved, study])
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
    // Requests of the page itself are told by their credentials. In the second case they fail over
    // plain http, which leaves it to the shell to find the https address.
    if (isOfPage && !isSafe && !mayFollow) throw new TypeError('Failed to fetch')
    // In a Response, redirected and url are getters that can't be assigned, so both are defined on
    // the object itself.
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
    // The proof is made from the hash of a token and the challenge of this very request. Only
    // 'secret' is the token that was saved, so that entry is changed; with 'guessed' the server
    // gets a new entry beside it, although it names the same id.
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
  // toMatchObject lets additional fields pass, so headers handed to the stranger would go
  // unnoticed without this check.
  expect(added!.requestHeaders).toEqual(knownToken === 'secret' ? saved.requestHeaders : undefined)
  shell.remove()
})

test('a phone that is let in again by a code keeps its entry for the server, and gives the token to none that only names the same id', async () => {
  installPhone(async () => ({ status: 200, data: { serverId: 'desk' } }))
  await saveDesktopHost({ ...saved, otherUrls: [] })
  // Names the same id at another address and has no token: by the id alone, the two entries
  // couldn't be told apart.
  await saveDesktopHost({ id: 'b', label: 'desk.local', url: 'http://desk.local', apiUrl: 'http://desk.local', serverId: 'desk' })
  vi.stubGlobal('fetch', async (_address: string, init?: RequestInit) =>
    Response.json(init?.method === 'POST' ? { clientToken: 'new', server: { serverId: 'desk', label: 'desk' } } : { serverId: 'desk' }),
  )
  const payload = { v: 2, pairingId: 'p', secret: 's', fingerprint: 'desk', candidates: [{ type: 'lan', url: there }] }
  await saveServerByLink(`morvalen://connect?v=2&p=${toBase64Url(new TextEncoder().encode(JSON.stringify(payload)))}`, () => true)
  const { hosts } = await readDesktopHosts()
  // The entry with the address in the link gets the token and keeps its id and its place in the
  // list. The other still has none.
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
    // The token must still be in the query when the typed address has been replaced by the one
    // that was found.
    return isValid && address.endsWith('?token=secret')
      ? Response.json({ clientToken: 'guest' })
      : Response.json({ error: 'Over' }, { status: 410 })
  })
  const save = () => saveServerByLink('https://desk.example/auth/tunnel?token=secret', () => true)
  // Only the origin is saved as url, without the path and query of the link.
  expect(await save()).toMatchObject({ kind: 'saved', host: { url: 'https://desk.example', clientToken: 'guest' } })
  isValid = false
  expect(await save()).toMatchObject({ kind: 'problem' })
  // Searches the list as text, so that the token of the link would be found in whatever field it
  // was kept.
  expect(JSON.stringify(shell.config.hosts)).not.toContain('secret')
  shell.remove()
})
