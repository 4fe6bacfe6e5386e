/*
 * Checks how typed text becomes a full address, how hosts are read from addresses, and when a page
 * that failed to load is tried again. The reload rows each change a few facts of one shared
 * failure at a fixed time, so no real clock is involved.
 */
import { expect, test } from 'vitest'
import { decidePreviewReload, isLoopbackUrl, normalizePreviewUrl, previewUrlHost, type PreviewReloadRun } from './preview-urls'

test.each([
  ['localhost:3000', 'http://localhost:3000/'],
  ['LocalHost/a?b=c:d', 'http://localhost/a?b=c:d'],
  [' example.org ', 'https://example.org/'],
  ['[::1]:8080/docs', 'http://[::1]:8080/docs'],
  ['shop.localhost:3000', 'http://shop.localhost:3000/'],
  ['localhost.example.org', 'https://localhost.example.org/'],
  ['localhost@example.org', 'https://localhost@example.org/'],
  ['localhost:3000/login?next=http://localhost:3000/', 'http://localhost:3000/login?next=http://localhost:3000/'],
  ['192.168.1.5', 'http://192.168.1.5/'],
  ['[fd12::5]/a', 'http://[fd12::5]/a'],
  ['nas.local:8080', 'http://nas.local:8080/'],
  ['nas.local:8443', 'https://nas.local:8443/'],
  ['192.168.1.5:443/a', 'https://192.168.1.5/a'],
  ['172.32.1.5', 'https://172.32.1.5/'],
  ['10.example.org', 'https://10.example.org/'],
  ['ftp://localhost/a', 'about:blank'],
  ['javascript://%0aalert(1)', 'about:blank'],
  ['', 'about:blank'],
])('%j opens %s', (typed, address) => {
  expect(normalizePreviewUrl(typed)).toBe(address)
})

test('hosts of addresses', () => {
  expect(['http://[::1]:3/', 'http://127.0.0.1', 'http://example.org', '::1'].map(isLoopbackUrl)).toEqual([true, true, false, false])
  expect(['http://localhost:3000/a', 'about:blank', undefined, 'no address'].map(previewUrlHost)).toEqual([
    'localhost:3000',
    '',
    '',
    'no address',
  ])
})

const url = 'http://localhost:3000/'
const run = (startedAt: number, paused = false): PreviewReloadRun => ({ url, startedAt, paused })

// The delay is half the time since the run began, held between 500 and 4000: a start at 44000
// gives 6000 / 2 = 3000, and one at 20000 gives 15000, cut to 4000. A start at 9999 is 40001 ago,
// just past the limit. A paused run is not held to that limit and begins again with the shortest
// delay.
test.each([
  ['the first failure', {}, { next: 'retry', delayMs: 500, run: run(50_000) }],
  ['a later one', { run: run(44_000) }, { next: 'retry', delayMs: 3000 }],
  ['one much later', { run: run(20_000) }, { next: 'retry', delayMs: 4000 }],
  ['after 40 seconds', { run: run(9_999) }, { next: 'stop' }],
  ['another page', { run: { ...run(0), url: 'http://localhost:1/' } }, { next: 'retry', run: run(50_000) }],
  ['while nobody looks', { watched: false }, { next: 'pause', run: run(50_000, true) }],
  ['when somebody looks again', { run: run(0, true) }, { next: 'retry', delayMs: 500, run: run(0) }],
  ['a restored page', { restored: true }, { next: 'stop', run: null }],
  ['a page elsewhere', { url: 'https://example.org/' }, { next: 'stop', run: null }],
  ['another failure', { code: -3 }, { next: 'stop', run: null }],
])('a page that did not load: %s', (_name, facts, decision) => {
  const { code, url: failed, ...others } = { code: -102, url, run: null, restored: false, watched: true, now: 50_000, ...facts }
  // Only the fields that a row names are compared, so a row can leave out the delay or the run.
  expect(decidePreviewReload({ code, url: failed }, others)).toMatchObject(decision)
})
