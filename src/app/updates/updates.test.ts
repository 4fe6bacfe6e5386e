import { expect, test } from 'vitest'
import { compareVersions, updateCheckSchema } from '../../contract/updates'
import { describeInstallation } from './about/diagnostics'
import { parseChangelogSections } from './changelog'
import { installServerUpdate, waitForUpdateApplied, type UpdateTarget } from './server-update'

test('what a reply has wrong counts as not said', () => {
  const reply = { available: true, nextSuggestedCheckInSec: '60', installBlocked: 'weather', more: 1 }
  expect(updateCheckSchema.parse(reply)).toEqual({ available: true, currentVersion: 'unknown' })
})

test('versions are ordered by their numbers, and a release comes after its trials', () => {
  const versions = ['0.9.0', '1.2.0-beta.2', '1.2.0-beta.10', 'v1.2.0', '1.10.0']
  expect(versions.toReversed().sort(compareVersions)).toEqual(versions)
})

test('notes are cut at whole headings only', () => {
  const notes = 'Intro\n## [1.2.0] - 2026-01-31 \nOld\n## [1.3] - 2026-02-01\n ## [1.3.0] - 2026-02-01\n## [1.4.0] - 2026-03-01\r\nNew\n'
  expect(parseChangelogSections(notes).map(({ version, raw }) => [version, raw.split('\n').length])).toEqual([
    ['1.2.0', 4],
    ['1.4.0', 2],
  ])
})

test.each([
  [200, { updateOwner: 'npm' }, { success: true, autoRestart: true, target: { owner: 'package-manager' } }],
  [
    200,
    { updateOwner: 'desktop-app', version: '2.0.0', autoRestart: false },
    { success: true, autoRestart: false, target: { owner: 'desktop-app', version: '2.0.0' } },
  ],
  [200, { updateOwner: 'desktop-app' }, { success: false }],
  [409, { error: 'Nothing to install' }, { success: false, error: 'Nothing to install' }],
])('an installation that answers %i %j', async (status, reply, outcome) => {
  expect(await installServerUpdate(async () => Response.json(reply, { status }))).toEqual(outcome)
})

test('an installation goes on when a proxy has ended the wait for it', async () => {
  const answer = async () => new Response('<h1>Gateway timeout</h1>', { status: 504 })
  expect(await installServerUpdate(answer)).toMatchObject({ success: true, target: { owner: 'package-manager' } })
})

const manager: UpdateTarget = { owner: 'package-manager' }
const desktop: UpdateTarget = { owner: 'desktop-app', version: '1.3.0' }

test.each([
  ['another version', manager, 200, { available: true, currentVersion: '1.3.0' }, 'applied'],
  ['an update that failed', manager, 200, { available: false, error: 'The disk is full.', startedAt: 'noon' }, 'failed'],
  ['the old server at rest', manager, 200, { available: false, currentVersion: '1.2.0', startedAt: 'noon' }, 'failed'],
  ['the old server at work', manager, 200, { available: true, currentVersion: '1.2.0', startedAt: 'noon' }, 'timeout'],
  ['one that has started anew', manager, 200, { available: false, currentVersion: '1.2.0', startedAt: 'one' }, 'applied'],
  ['a healthy server that asks who we are', manager, 401, {}, 'applied'],
  ['the same for the desktop application', desktop, 401, {}, 'timeout'],
  ['the old desktop application', desktop, 200, { available: false, currentVersion: '1.2.0' }, 'timeout'],
  ['a restart that failed', desktop, 500, { code: 'DESKTOP_UPDATE_RESTART_FAILED' }, 'failed'],
])('after a refused connection the wait meets %s', async (_name, target, status, reply, outcome) => {
  let attempts = 0
  const fetchUpdate = async (path: string) => {
    if ((attempts += 1) === 1) throw new TypeError('Failed to fetch')
    return path === '/health' ? Response.json({}) : Response.json(reply, { status })
  }
  const maxWaitMs = outcome === 'timeout' ? 50 : 10_000
  expect((await waitForUpdateApplied(target, '1.2.0', { fetchUpdate, maxWaitMs, intervalMs: 1, previousStart: 'noon' })).status).toBe(
    outcome,
  )
})

test('a report names versions and kinds of failures, and none of the texts that may hold secrets', () => {
  const secret = 'http://ada:s3cret@10.0.0.7/home/ada'
  const health = {
    serverId: secret,
    isOpenCodeReady: false,
    openCodeRunning: false,
    lastOpenCodeError: secret,
    opencodeBinaryResolved: secret,
    lastManagedOpenCodeProcess: { exitCode: 3, stderrTail: secret },
    lastOpenCodeHealthFailure: { at: '2026-03-01', class: 'refused' },
  }
  const system = { morvalenVersion: '1.2.0', port: 1, addresses: [secret], tunnelUrl: secret, now: 0 }
  const surroundings = { userAgent: 'Browser', language: 'en', width: 390, height: 844, theme: 'dark', isDemonstration: false }
  const report = describeInstallation({ system, health, openCodeVersion: null }, surroundings)
  expect(report).toMatch(/server: 1\.2\.0[^]*not running[^]*refused, 2026-03-01\nLast exit: 3\n[^]*390/)
  expect(report).not.toMatch(/s3cret|ada/)
})
