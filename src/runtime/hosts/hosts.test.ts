/*
 * Checks how saved servers are read, changed, named and added by a link, mostly in tables of input
 * and expected result. The tests of the list go through a test shell whose `config` shows what was
 * really stored. Those of links build the text with `linkTo`, read it with `parseConnectLink`, and
 * hand the result to `describePairedHost` together with the answer that redeemed it.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { changeRuntimeState } from '../endpoint-state'
import { toBase64Url } from '../../lib/base64url'
import { isUrlWithinBase } from '../../lib/url-within-base'
import { parseConnectLink } from './connect-link'
import {
  chooseDefaultHost,
  type DesktopHost,
  parseDesktopHost,
  readDesktopHosts,
  removeDesktopHost,
  saveDesktopHost,
  updateDesktopHost,
} from './desktop-hosts'
import { hostDisplayLabel, normalizeHostUrl } from './host-addresses'
import { resolveCurrentInstance, withLocalInstance } from './instances'
import { classifyRedeemAnswer, describePairedHost } from './redeem-pairing'
import { installDesktopShell } from './test-desktop-shell'

const key = { kty: 'EC', crv: 'P-256', x: 'x', y: 'y' }
const relay = { relayUrl: 'wss://relay.test/relay', serverId: 'abc', hostEncPubJwk: key }
const host = { id: 'a', label: 'Desk', url: 'https://desk.test' }

afterEach(() => vi.unstubAllGlobals())

// Without a scheme http is assumed, even for `localhost:4780`, which a URL parser would take for a
// scheme named `localhost`. A `relay:` address gives null, so callers need another text to show
// for it.
test.each([
  [' https://Desk.test/ ', 'https://desk.test'],
  ['192.168.1.7:4780', 'http://192.168.1.7:4780'],
  ['localhost:4780/below/', 'http://localhost:4780/below'],
  ['ftp://desk.test', null],
  ['relay:abc', null],
  ['', null],
])('%j is the address %j', (text, address) => expect(normalizeHostUrl(text)).toBe(address))

// Paths count by whole segments: `/x/y` is below `/x`, but `/xy` is not. The host must match
// entirely, a different query parts two addresses, and text that is no address gives false instead
// of throwing.
test.each([
  ['https://a.test/x/y', 'https://a.test/x', true],
  ['https://a.test/xy', 'https://a.test/x', false],
  ['https://a.test/x', 'https://a.test/', true],
  ['https://a.test/x?k=1', 'https://a.test/x?k=2', false],
  ['https://a.test.evil/x', 'https://a.test', false],
  ['nothing at all', 'https://a.test', false],
])('%s lies below %s: %s', (address, base, expected) => expect(isUrlWithinBase(address, base)).toBe(expected))

// A bad optional field costs only itself: `sshForwarded: 'yes'`, a relay that is not `wss:` and a
// header name with a space are dropped, and the server stays. Without a label the whole entry is
// refused.
test.each([
  [
    { ...host, api_url: 'http://10.0.0.1', client_token: 't', sshForwarded: 'yes' },
    { ...host, apiUrl: 'http://10.0.0.1', clientToken: 't' },
  ],
  [
    { ...host, relay, requestHeaders: { 'x-key': 'k' } },
    { ...host, relay, requestHeaders: { 'x-key': 'k' } },
  ],
  [{ ...host, relay: { ...relay, relayUrl: 'https://relay.test' }, requestHeaders: { 'x y': 'k' } }, host],
  [{ id: 'a', url: 'https://desk.test' }, null],
  ['a', null],
])('the shell’s entry %j is read as %j', (entry, expected) => expect(parseDesktopHost(entry)).toEqual(expected))

test('a change touches one server, whatever others have saved meanwhile or this version can not read', async () => {
  const unreadable = { id: 'new', kind: 'of a later version' }
  const shell = installDesktopShell({ hosts: [unreadable, host], defaultHostId: 'a' })
  const { hosts } = await readDesktopHosts()
  // Saved after the list was read, so `hosts` is out of date from here on. A change that wrote
  // that copy back would lose `b`.
  shell.config.hosts.push({ ...host, id: 'b' })
  // All three begin at once and each must survive, so none may write from a list that lacks
  // another's change.
  await Promise.all([
    saveDesktopHost({ ...hosts[0]!, label: 'Study' }),
    saveDesktopHost({ ...host, id: 'c' }),
    updateDesktopHost('b', { clientToken: 't' }),
  ])
  // A new server goes to the front and gets `addedAt`; a known one keeps its place. The unreadable
  // entry is stored just as it was.
  expect(shell.config.hosts).toEqual([
    { ...host, id: 'c', addedAt: expect.any(Number) },
    unreadable,
    { ...host, label: 'Study' },
    { ...host, id: 'b', clientToken: 't' },
  ])
  // An unknown id adds nothing: four entries stay four, and removing `a` leaves three. Since `a`
  // was the default, that falls back to `local`.
  await updateDesktopHost('gone', { label: 'x' })
  await removeDesktopHost('a')
  expect([shell.config.hosts.length, shell.config.defaultHostId]).toEqual([3, 'local'])
  await chooseDefaultHost('b')
  expect(shell.config).toMatchObject({ defaultHostId: 'b', initialHostChoiceCompleted: true })
  shell.remove()
  // Without a shell the list is empty and nothing rejects.
  expect(await readDesktopHosts()).toEqual({ hosts: [], defaultHostId: 'local', initialHostChoiceCompleted: false })
})

// ---- which server a window works with

const saved: DesktopHost[] = [
  { id: 'r', label: 'Home', url: 'relay:abc', relay },
  { id: 'd', label: 'Desk', url: 'https://desk.test', apiUrl: 'http://10.0.0.1/' },
]

// The key goes before the address: `host:r` is found although the address is that of the local
// server. `host:gone` with a tunnel has no known address, and must not pass for the local server.
// `url:x` is matched by address, here by the `apiUrl` of `d`, and an empty address means the
// page's own.
test.each([
  ['host:r', 'http://localhost:4780', {}, { id: 'r', label: 'Home', url: 'relay:abc' }],
  ['local', 'http://localhost:4780', null, { id: 'local', label: 'Local', url: 'http://localhost:4780' }],
  ['url:x', 'http://10.0.0.1', null, { id: 'd', label: 'Desk', url: 'http://10.0.0.1' }],
  ['host:gone', 'http://localhost:4780', {}, { id: 'custom', label: 'Instance', url: '' }],
  ['url:x', 'https://elsewhere.test', null, { id: 'custom', label: 'elsewhere.test', url: 'https://elsewhere.test' }],
  ['url:x', '', null, { id: 'custom', label: 'page.test', url: 'https://page.test' }],
])('with the key %s at %s the window works with %j', (runtimeKey, apiBaseUrl, relayTunnel, expected) => {
  vi.stubGlobal('location', new URL('https://page.test/x'))
  // Only the presence of a tunnel is asked for, so an empty object is enough.
  changeRuntimeState({ runtimeKey, apiBaseUrl, relayTunnel: relayTunnel as never })
  expect(resolveCurrentInstance(withLocalInstance(saved, 'http://localhost:4780'))).toEqual(expected)
  // `afterEach` restores globals only; this state would reach the next row.
  changeRuntimeState({ runtimeKey: '', apiBaseUrl: '', relayTunnel: null })
})

// An address shows as host and port, a relay id is cut to eight letters, and other text is only
// trimmed, even with a colon in it.
test.each([
  ['http://10.0.0.1:4780/', '10.0.0.1:4780'],
  ['relay:abcdefghijkl', 'relay:abcdefgh'],
  [' Desk: upstairs ', 'Desk: upstairs'],
])('%s shows as %s', (text, label) => expect(hostDisplayLabel(text)).toBe(label))

// ---- links

const lan = { type: 'lan' as const, url: 'http://10.0.0.1:4780' }
const payload = { v: 2, pairingId: 'p', secret: 's', candidates: [lan, { type: 'relay', ...relay, grant: 'g' }] }
/**
 * Encoded as UTF-8 first, so that `Büro` survives, then as base64url, which needs no escaping in a
 * query.
 */
const linkTo = (content: object, begin = 'morvalen://connect?v=2&p=') =>
  begin + toBase64Url(new TextEncoder().encode(JSON.stringify(content)))
const inAnHour = new Date(Date.now() + 3_600_000).toISOString()

// Ways that can't be read are dropped, and the link fails only when none is left. In the
// misleading name the direction mark is spelled out and the line breaks become one space; the
// limit of 80 counts what is shown: 8 + 4 + 1 + 67. An oversized link is refused, not cut.
test.each([
  ['a link', linkTo(payload), payload],
  ['its beginning in capitals', ` ${linkTo(payload, 'MORVALEN://Connect/?v=2&p=')} `, payload],
  [
    'more to tell',
    linkTo({ ...payload, label: ' Büro ', fingerprint: 'abc', expiresAt: inAnHour }),
    { ...payload, label: 'Büro', fingerprint: 'abc', expiresAt: inAnHour },
  ],
  [
    'a name made to mislead',
    linkTo({ ...payload, label: `\u202eemoh\n\n${'x'.repeat(99)}` }),
    { ...payload, label: `<U+202E>emoh ${'x'.repeat(67)}` },
  ],
  ['a way that nobody knows', linkTo({ ...payload, candidates: [{ type: 'pigeon' }, lan] }), { ...payload, candidates: [lan] }],
  ['no way at all', linkTo({ ...payload, candidates: [{ ...lan, url: 'ftp://x' }] }), null],
  ['a time that has passed', linkTo({ ...payload, expiresAt: '2020-01-01' }), null],
  ['a time that is none', linkTo({ ...payload, expiresAt: 'soon' }), null],
  ['another version', linkTo(payload, 'morvalen://connect?v=1&p='), null],
  ['another purpose', linkTo(payload, 'morvalen://session?v=2&p='), null],
  ['half a payload', linkTo(payload).slice(0, -9), null],
  ['too many letters', linkTo({ ...payload, label: 'x'.repeat(9000) }), null],
  ['nothing', '', null],
])('a link with %s', (_name, link, expected) => expect(parseConnectLink(link)).toEqual(expected))

test('a server that is saved already keeps its place and what the link does not know', () => {
  const link = parseConnectLink(linkTo(payload))!
  const known: DesktopHost = {
    id: 'r',
    label: 'Home',
    url: 'relay:abc',
    apiUrl: 'http://10.0.0.9',
    relay,
    requestHeaders: { 'x-key': 'k' },
    clientToken: 'old',
  }
  const redeemed = { token: 'new', serverName: 'desk', candidate: link.candidates[0]! }
  // The address that redeemed the link replaces both old ones, and the token is new. Name, id and
  // headers stay, although the server calls itself `desk`.
  expect(describePairedHost(link, redeemed, [known])).toEqual({ ...known, url: lan.url, apiUrl: lan.url, clientToken: 'new' })
  const relayOnly = { ...link, candidates: link.candidates.slice(1) }
  const made = describePairedHost(relayOnly, { token: 'new', serverName: 'desk', candidate: relayOnly.candidates[0]! }, [])
  // With the relay alone there is no `apiUrl`, and the link's `grant` is not saved with the
  // server.
  expect(made).toEqual({ id: expect.any(String), label: 'desk', url: 'relay:abc', clientToken: 'new', relay })
})

// Names are compared without regard to case or outer spaces, but the label keeps the spelling it
// came with. Only a clash adds the address.
test.each([
  ['Home', 'Home (10.0.0.1:4780)'],
  [' hOME', ' hOME (10.0.0.1:4780)'],
  ['Study', 'Study'],
])('a server that calls itself %j is saved as %j beside one with the name Home', (serverName, label) => {
  const link = parseConnectLink(linkTo({ ...payload, candidates: [lan] }))!
  const known = [{ id: 'a', label: 'Home', url: 'http://10.0.0.9' }]
  const redeemed = { token: 't', serverName, candidate: link.candidates[0]! }
  // The third argument is empty, so this is a new server; the fourth only tells which names are
  // taken.
  expect(describePairedHost(link, redeemed, [], known)?.label).toBe(label)
  expect(describePairedHost({ ...link, label: serverName }, redeemed, [], known)?.label).toBe(label)
})

const server = { serverId: 'abc', label: 'home' }

// A 200 is not enough: the token must hold more than spaces, and the body must be an object. A 410
// means that the link itself is refused, while a 502 keeps its status for the caller.
test.each([
  [200, { clientToken: ' t ', server }, { kind: 'success', token: 't', serverName: 'home' }],
  [200, { clientToken: ' ', server }, { kind: 'invalid-response' }],
  [200, '<html>', { kind: 'invalid-response' }],
  [410, { error: 'Used' }, { kind: 'rejected' }],
  [502, {}, { kind: 'http-error', status: 502 }],
])('the answer %i %j to a link means %j', async (status, body, expected) => {
  expect(await classifyRedeemAnswer(Response.json(body, { status }))).toEqual(expected)
})
