/*
 * Runs the tracker calls from end to end: requests go through the real routes of a test room,
 * which talk to a fake host service instead of GitHub. Each test fills the host's data, asks
 * through the helpers, and compares the answers, and in places also what the host has stored or
 * how many requests it saw. Room, host and the list of notices are shared variables, made anew or
 * emptied before each test, so tests don't depend on each other. Branch tests also build a real
 * git repository in the room's project folder, since places are read from its remotes and
 * settings.
 */
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { z } from 'zod'
import type { ActResult, TrackerAction } from '../../../src/contract/tracker-actions'
import {
  pullChecksSchema,
  pullDiffSchema,
  referencePageSchema,
  repositoryFactsSchema,
  trackerDetailSchema,
  type BranchPulls,
  type ItemStates,
  type PullChecks,
  type ReferencePage,
  type RepositoryFacts,
  type TrackerDetail,
} from '../../../src/contract/trackers'
import { serveTestRoom, type TestRoom } from '../../files/test-room'
import { sourceControlRoom } from '../routes'
import { startHostService } from '../test-host-service'

let room: TestRoom
let host: Awaited<ReturnType<typeof startHostService>>
/**
 * Collects the properties of each published notice. It is emptied rather than replaced, because it
 * is a constant that the publish function writes to.
 */
const told: unknown[] = []

const calls = '/api/source-control'
/**
 * Keyed by the name of the call. Calls without an entry, such as "labels" or "file", are checked
 * only by what their tests expect.
 */
const schemas: Record<string, z.ZodType> = {
  references: referencePageSchema,
  reference: trackerDetailSchema,
  checks: pullChecksSchema,
  diff: pullDiffSchema,
  repository: repositoryFactsSchema,
}
const quay = { provider: 'github', instance: 'github.com', accountId: '1', owner: 'ada', repo: 'quay' } as const

// The order matters: the host's address must be in the environment before the token is posted, and
// harbor/quay must exist before ada/quay names it as its parent. Signing in here is what makes
// account 1 usable in the tests.
beforeEach(async () => {
  told.length = 0
  room = await serveTestRoom([sourceControlRoom], {
    notices: { publish: (_type: string, properties: object) => void told.push(properties) },
  })
  host = await startHostService()
  Object.assign(room.services.environment, { hostServiceUrl: host.address })
  // Home lies in the room, so git and the server don't pick up the settings of whoever runs the
  // tests. The room's own bin folder comes first in the path, so a program put there goes before
  // one of the system.
  vi.stubEnv('HOME', room.disk)
  vi.stubEnv('PATH', `${join(room.disk, 'bin')}:/usr/bin:/bin`)
  host.data.addRepository('harbor/quay')
  host.data.addRepository('ada/quay', { parent: 'harbor/quay' })
  await room.call('POST', `${calls}/auth/token`, {}, { provider: 'github', instance: 'github.com', token: 'token-ada' })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
  await host.close()
})

const read = async <Answer>(name: string, query: Record<string, string>) => {
  const { status, body } = await room.call<Answer>('GET', `${calls}/${name}`, { ...quay, ...query })
  // Status and error are compared together, so that a failure shows the server's message and not
  // just a number.
  expect([status, body.error]).toEqual([200, undefined])
  // Windows take nothing else.
  schemas[name]?.parse(body)
  return body
}
/**
 * By default each call has a key of its own and counts as a new wish. A test that repeats a
 * request has to pass the same key twice.
 */
const act = (action: TrackerAction, idempotencyKey: string = crypto.randomUUID()) => {
  return room.call<ActResult>('POST', `${calls}/act`, {}, { context: quay, idempotencyKey, action })
}
/**
 * The owner is added because both repositories are called quay, and only it tells where an item
 * came from.
 */
const titles = ({ items }: ReferencePage) => items.map(({ title, sourceRepo }) => `${title} ${sourceRepo.owner}`)

test('items of a fork and of what it was forked from are one list, newest first, page after page', async () => {
  for (let count = 1; count <= 70; count++) {
    // Every third issue goes to the parent: 23 of the 70 lie there and 47 in the fork. Neither
    // repository alone could give the full sequence, and two lists put one after the other would
    // break the order.
    host.data.addItem(count % 3 === 0 ? 'harbor/quay' : 'ada/quay', { kind: 'issue', number: count, title: `Lamp ${count}` })
  }
  // Must not turn up below, since only issues are asked for.
  host.data.addItem('ada/quay', { kind: 'pull' })
  const seen: string[] = []
  // Empty means the first page and is left out of the query. Null from the server means that
  // nothing follows, which ends the loop.
  let cursor: string | null = ''
  while (cursor !== null) {
    const page: ReferencePage = await read('references', { kind: 'issue', ...(cursor && { cursor }) })
    seen.push(...page.items.map(({ title }) => title))
    cursor = page.cursor
  }
  expect(seen).toEqual(Array.from({ length: 70 }, (_, index) => `Lamp ${70 - index}`))
})

test('filters and words choose among them, and a number or an address names one exactly', async () => {
  // The body is one character over the 20,000 that cutBody keeps, the smallest length that sets
  // bodyTruncated.
  host.data.addItem('ada/quay', { kind: 'issue', title: 'Broken lamp', body: 'x'.repeat(20_001), labels: ['bug'] })
  host.data.addItem('ada/quay', { kind: 'issue', title: 'Old lamp', state: 'closed', stateReason: 'not_planned', author: 'ben' })
  host.data.addItem('harbor/quay', { kind: 'pull', number: 7, title: 'New lamp', state: 'closed', isMerged: true, headRepo: 'ada/quay' })
  // Where a number or an address is given, the other filters give way: "#2" finds a closed issue
  // without asking for closed ones, and "#7" finds a pull request though the kind is issue. The
  // same path on another host finds nothing, because the context is an account at GitHub.
  const cases: [Record<string, string>, string[]][] = [
    [{ kind: 'issue' }, ['Broken lamp ada']],
    [{ kind: 'issue', state: 'not_planned' }, ['Old lamp ada']],
    [{ kind: 'issue', state: 'all', people: 'created' }, ['Broken lamp ada']],
    [{ kind: 'issue', state: 'all', query: 'lamp' }, ['Old lamp ada', 'Broken lamp ada']],
    [{ kind: 'issue', query: '#2' }, ['Old lamp ada']],
    [{ kind: 'pull', state: 'merged' }, ['New lamp harbor']],
    [{ kind: 'pull', query: 'https://github.com/harbor/quay/pull/7/files' }, ['New lamp harbor']],
    [{ kind: 'issue', query: '#7' }, ['New lamp harbor']],
    [{ kind: 'issue', query: '7' }, ['New lamp harbor']],
    [{ kind: 'pull', query: 'https://gitlab.com/harbor/quay/pull/7' }, []],
  ]
  // The query stands on both sides of the comparison, so a failure says which case it was.
  for (const [query, expected] of cases) expect([query, titles(await read<ReferencePage>('references', query))]).toEqual([query, expected])
  expect((await read<ReferencePage>('references', { kind: 'issue' })).items[0]).toMatchObject({
    bodyTruncated: true,
    labels: [{ name: 'bug', color: 'd73a4a' }],
    author: { login: 'ada', avatarUrl: expect.any(String) },
    sourceRepo: { source: 'origin' },
  })
  // Nobody has signed in as account 9, which has to be told apart from an account that finds
  // nothing.
  expect(await room.call('GET', `${calls}/references`, { ...quay, kind: 'issue', accountId: '9' })).toMatchObject({
    status: 404,
    body: { code: 'ACCOUNT_UNAVAILABLE' },
  })
})

test('a pull request comes with its conversation, reviews, commits and checks', async () => {
  // Made before the others, as the conversation is expected in the order in which its parts began.
  // The thread therefore comes first, although its reply is younger than "Please look.".
  const lost = host.data.comment('ben', 'Is this lamp bright enough?')
  host.data.addItem('ada/quay', {
    kind: 'pull',
    comments: [host.data.comment('ada', 'Please look.')],
    reviewers: ['ben'],
    threads: [{ id: 'thread-1', path: 'lamp.ts', line: 3, isResolved: false, comments: [lost, host.data.comment('ada', 'It is.')] }],
    reviews: [{ ...host.data.comment('ben', 'Fine.'), verdict: 'approved', sha: 'sha-1' }],
    runs: [
      {
        name: 'unit',
        status: 'completed',
        conclusion: 'failure',
        steps: [{ name: 'Run', conclusion: 'failure' }],
        annotations: [{ message: 'Too dark', path: 'lamp.ts', line: 3 }],
      },
      { name: 'lint', status: 'completed', conclusion: 'skipped' },
      { name: 'deploy', status: 'in_progress', conclusion: null },
    ],
  })
  const detail = await read<TrackerDetail>('reference', { kind: 'pull', number: '1' })
  // Four comments and a review's text give three entries less one reply: "It is." is counted
  // inside its thread and has no entry of its own.
  expect(detail.comments.map(({ body, path, review, thread }) => [body, path, review, thread?.replies.length])).toEqual([
    ['Is this lamp bright enough?', 'lamp.ts', null, 1],
    ['Please look.', null, null, undefined],
    ['Fine.', null, 'approved', undefined],
  ])
  // A skipped run counts in the total but in none of the other numbers, and one without a
  // conclusion is pending. So 3 runs give 0 successes, 1 failure and 1 pending, and a failure
  // outweighs what is still running.
  const summary = { state: 'failure', total: 3, success: 0, failure: 1, pending: 1 }
  expect(detail.pull).toMatchObject({
    mergeable: true,
    mergeableState: 'clean',
    reviewDecision: 'approved',
    reviewers: [{ id: 'ben' }],
    commitTotal: 1,
    checks: summary,
  })

  // The same summary has to come from both calls, or the list of checks would contradict the pull
  // request above it.
  const checks = await read<PullChecks>('checks', { number: '1' })
  expect(checks).toMatchObject({ headSha: 'sha-1', summary })
  expect(checks.runs[0]).toMatchObject({
    workflowName: 'Build',
    conclusion: 'failure',
    steps: [{ name: 'Run' }],
    annotations: [{ message: 'Too dark', startLine: 3 }],
  })
  expect(await room.call('GET', `${calls}/reference`, { ...quay, kind: 'pull', number: '99' })).toMatchObject({
    status: 404,
    body: { code: 'NOT_FOUND' },
  })
})

test('the pull requests of many branches are asked for at once, and only those of the branch itself count', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  room.git(room.project, 'remote', 'add', 'origin', 'git@github.com:ada/quay.git')
  for (const branch of ['open', 'merged', 'reused', 'stranger', 'none']) room.git(room.project, 'branch', branch)
  // Three things can make a pull request of the right name the wrong one: it ended before the
  // branch began, it came from another repository, or it belongs to a remote that isn't a host.
  // Each has a branch below.
  const ended = { kind: 'pull', state: 'closed', isMerged: true } as const
  host.data.addItem('ada/quay', { kind: 'pull', head: 'open' })
  // It lies in the parent but its head is in the fork, so it is found only if the parent is
  // searched too. The closing time is a minute ahead to be surely later than the start of the
  // branch, which was made just now.
  host.data.addItem('harbor/quay', {
    ...ended,
    number: 8,
    head: 'merged',
    headRepo: 'ada/quay',
    closedAt: new Date(Date.now() + 60_000).toISOString(),
  })
  // Ended long before today's branch was made, so the name has been used again and the expected
  // answer is null.
  host.data.addItem('ada/quay', { ...ended, head: 'reused', closedAt: '2020-01-01T00:00:00Z' })
  host.data.addRepository('ben/quay')
  host.data.addItem('ada/quay', { kind: 'pull', head: 'stranger', headRepo: 'ben/quay' })

  room.git(room.project, 'remote', 'add', 'backup', '/srv/backup.git')
  room.git(room.project, 'branch', 'backed-up')
  // The remote is a folder, so there is no host to ask. This has to read "unavailable", not
  // "known" without a pull request.
  room.git(room.project, 'config', 'branch.backed-up.remote', 'backup')
  const branches = ['open', 'merged', 'reused', 'stranger', 'none', 'backed-up'].map((branch) => ({ directory: room.project, branch }))
  // An isolated space answers for its own branches, and no host knows them.
  branches.push({ directory: '/spaces/s-harbor1', branch: 'main' })
  const ask = async (isFresh = false) => {
    return (await room.call<BranchPulls>('POST', `${calls}/branch-pulls`, {}, { branches, isFresh })).body.statuses
  }
  // A refused token is reported for the branch with hasEnded, which tells that the sign-in has
  // ended and not just that a request failed. The next question has to go to the host again, so
  // the failure must not be held.
  host.refusedTokens.add('token-ada')
  expect((await ask())[0]).toMatchObject({ state: 'failed', hasEnded: true })
  host.refusedTokens.clear()
  const asked = host.seen.length
  // Two askers with seven branches each lead to a single request: the five names that have a host
  // are asked for together, and the second asker joins the first.
  const [first] = await Promise.all([ask(), ask()])
  expect(first.map((status) => (status.state === 'known' ? (status.pull?.number ?? null) : status.state))).toEqual([
    1,
    8,
    null,
    null,
    null,
    'unavailable',
    'unavailable',
  ])
  expect(host.seen.length - asked).toBe(1)

  // The host can't be asked: what is known stays, and what isn't says so.
  host.trouble = 429
  // Equal to the first answer down to fetchedAt, so what is shown keeps the time at which it was
  // really read. The count rises to 2 because the host was tried once. After its refusal, the next
  // question doesn't reach it at all, even though it asks for fresh data.
  expect(await ask(true)).toEqual(first)
  expect(host.seen.length - asked).toBe(2)
  expect(await ask(true)).toEqual(first)
  expect(host.seen.length - asked).toBe(2)
})

test('a branch is looked for where it lies, by the name that it has there', async () => {
  const git = (...args: string[]) => room.git(room.project, ...args).trim()
  git('init', '--initial-branch=main')
  git('commit', '--allow-empty', '--message=first')
  git('remote', 'add', 'origin', 'https://github.com/harbor/quay.git')
  git('remote', 'add', 'fork', 'https://github.com/ada/quay.git')
  git('remote', 'add', 'pr-ben', 'https://github.com/ben/quay.git')
  git('remote', 'add', 'other', 'https://gitlab.com/harbor/quay.git')
  git('remote', 'add', 'backup', '/srv/backup.git')
  // Writes the refs that a fetch would have left, so that git knows these remote branches without
  // any network.
  for (const branch of ['origin/main', 'fork/lamp', 'pr-ben/main']) git('update-ref', `refs/remotes/${branch}`, 'HEAD')
  git('branch', '--set-upstream-to=origin/main')
  // Sets the two entries by which git knows what a branch follows. It is done by hand because most
  // of these names have no remote ref that git could track.
  const follow = (branch: string, remote: string, name: string) => {
    git('config', `branch.${branch}.remote`, remote)
    git('config', `branch.${branch}.merge`, `refs/heads/${name}`)
  }
  // As worktrees for pull requests are made.
  git('branch', 'pr-12', git('rev-parse', 'HEAD'))
  follow('pr-12', 'pr-ben', 'main')
  // Git makes this follow origin/main by default. That is where it started and not where it will
  // be pushed, so its own name is expected below.
  git('branch', 'begun', 'origin/main')
  git('branch', 'inherited', 'main')
  follow('inherited', 'origin', 'main')
  git('branch', 'renamed-there', 'main')
  follow('renamed-there', 'fork', 'lamp')
  git('branch', 'calm-willow', 'main')
  follow('calm-willow', 'fork', 'calm-willow')
  // Git carries the settings along when it renames a branch. It still follows "calm-willow" on the
  // fork, where no ref of that name exists any more.
  git('branch', '--move', 'calm-willow', 'merged')
  git('branch', '--track', 'follows-local', 'main')
  git('branch', 'signed-out', 'main')
  follow('signed-out', 'other', 'signed-out')
  git('branch', 'backed-up', 'main')
  follow('backed-up', 'backup', 'backed-up')
  host.data.addRepository('ben/quay', { parent: 'harbor/quay' })
  // Its head is called main as well, but in ben's repository. It belongs to "pr-12" alone, and
  // "begun" and "inherited", which follow the main of origin, must not get it.
  host.data.addItem('harbor/quay', { kind: 'pull', number: 12, head: 'main', headRepo: 'ben/quay' })
  // The host has deleted the branch since.
  const closedAt = new Date(Date.now() + 60_000).toISOString()
  const merged = { kind: 'pull', state: 'closed', isMerged: true, closedAt } as const
  // Found under the old name "calm-willow", while the place shown for the branch has its present
  // name, "merged".
  host.data.addItem('harbor/quay', { ...merged, number: 13, head: 'calm-willow', headRepo: 'ada/quay' })

  // Each line reads remote, owner, name at the host and, if there is one, the pull request. Where
  // no account fits, a known host is still named, so that one can sign in there. A plain folder
  // has no host to name.
  const expected: Record<string, string> = {
    'pr-12': 'pr-ben ben main #12',
    begun: 'origin harbor begun',
    inherited: 'origin harbor inherited',
    'renamed-there': 'fork ada lamp',
    merged: 'fork ada merged #13',
    'follows-local': 'origin harbor follows-local',
    'signed-out': 'nobody at https://gitlab.com',
    'backed-up': 'nobody',
  }
  const branches = Object.keys(expected).map((branch) => ({ directory: room.project, branch }))
  const { statuses } = (await room.call<BranchPulls>('POST', `${calls}/branch-pulls`, {}, { branches })).body
  // Turns each status into one line of text, leaving out what is null, so that a failure shows all
  // branches side by side.
  const found = statuses.map((status) => {
    if (status.state !== 'known')
      return ['nobody', status.state === 'unavailable' && status.host && `at ${status.host.instance}`].filter(Boolean).join(' ')
    const {
      place: { remote, name, context },
      pull,
    } = status
    return [remote, context.owner, name, pull && `#${pull.number}`].filter(Boolean).join(' ')
  })
  expect(Object.fromEntries(branches.map(({ branch }, index) => [branch, found[index]]))).toEqual(expected)
})

test('a repository is found by the name that it had before', async () => {
  room.git(room.project, 'init', '--initial-branch=lamp')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  room.git(room.project, 'remote', 'add', 'origin', 'git@github.com:ada/quay.git')
  host.data.addItem('ada/quay', { kind: 'pull', head: 'lamp' })
  // Renamed after the remote was set and the item was made. The remote and the context of each
  // call go on saying "quay", while answers must carry "pier".
  host.data.rename('ada/quay', 'pier')
  const branches = [{ directory: room.project, branch: 'lamp' }]
  expect((await room.call<BranchPulls>('POST', `${calls}/branch-pulls`, {}, { branches })).body.statuses).toMatchObject([
    { pull: { number: 1, repo: 'pier' } },
  ])
  expect((await read<ReferencePage>('references', { kind: 'pull' })).items).toMatchObject([
    { sourceRepo: { repo: 'pier', source: 'origin' } },
  ])
  // Writing has to follow the rename as well, so the comment is looked for in the repository under
  // its new name.
  expect(await act({ type: 'comment', kind: 'pull', number: 1, body: 'Done.' })).toMatchObject({ status: 200 })
  expect(host.data.find('ada/pier')!.items[0]!.comments).toMatchObject([{ body: 'Done.' }])
})

test('a number finds the items of both, and what may not be read is named', async () => {
  for (const path of ['ada/quay', 'harbor/quay']) host.data.addItem(path, { kind: 'issue', number: 12, title: 'Lamp' })
  host.data.addItem('harbor/quay', { kind: 'issue', number: 13, title: 'Crane' })
  // Numbers are counted per repository, so 12 names two different issues. Both come, the fork's
  // own first.
  expect(titles(await read<ReferencePage>('references', { kind: 'issue', query: '#12' }))).toEqual(['Lamp ada', 'Lamp harbor'])
  expect(titles(await read<ReferencePage>('references', { kind: 'issue', query: '13' }))).toEqual(['Crane harbor'])
  host.data.find('harbor/quay')!.isHidden = true
  // Once as a plain list and once as a search for words. In both, the readable repository still
  // answers and the hidden one is mentioned rather than silently missing.
  for (const query of ['', 'lamp']) {
    const page = await read<ReferencePage>('references', { kind: 'issue', query, people: 'any', fresh: '1' })
    expect([titles(page), page.hiddenUpstream]).toEqual([['Lamp ada'], ''])
  }
})

test('a repository that the account may not read doesn’t look empty', async () => {
  host.data.find('ada/quay')!.isHidden = true
  // Each of these could pass for an empty repository if the refusal were swallowed. The host's own
  // words are expected in the error, because only they say what the person can do about it.
  for (const [name, query] of Object.entries<Record<string, string>>({
    references: { kind: 'issue' },
    repository: {},
    checks: { number: '1' },
  })) {
    const { body } = await room.call('GET', `${calls}/${name}`, { ...quay, ...query })
    expect(body).toMatchObject({ code: 'REFUSED', error: 'GitHub: Resource protected by organization SAML enforcement.' })
  }
  host.data.find('ada/quay')!.isHidden = false
  host.data.find('harbor/quay')!.isHidden = true
  // Without a readable parent, upstream is null just as for a repository that is no fork. The
  // extra field tells the two apart.
  expect(await read<RepositoryFacts>('repository', { fresh: '1' })).toMatchObject({ upstream: null, hasHiddenUpstream: true })
})

test('what is closed while somebody scrolls through what was found makes nobody skip others', async () => {
  const items = Array.from({ length: 45 }, (_, index) =>
    // Some have changed at the same moment.
    host.data.addItem('ada/quay', {
      kind: 'issue',
      title: `Lamp ${index}`,
      ...(index > 8 && index < 20 && { updatedAt: '2026-02-01T00:00:00Z' }),
    }),
  )
  const first = await read<ReferencePage>('references', { kind: 'issue', query: 'lamp' })
  const seen = new Set(first.items.map(({ number }) => number))
  // With 5 of the 30 seen ones closed, 40 are left. A second page that simply skipped 30 would
  // begin 5 too late and bring only 10. All 15 unseen ones are expected, and none twice.
  for (const item of items.filter(({ number }) => seen.has(number)).slice(0, 5)) item.state = 'closed'
  const second = await read<ReferencePage>('references', { kind: 'issue', query: 'lamp', cursor: first.cursor! })
  expect([first.items.length, second.items.filter(({ number }) => seen.has(number))]).toEqual([30, []])
  expect([second.items.length, second.cursor]).toEqual([15, null])
})

test('of many checks none is left out', async () => {
  // The only failure is at index 110, beyond the 100 runs that GitHub gives per page at most.
  // Reading just the first page would report success.
  const runs = Array.from({ length: 120 }, (_, index) => {
    return { name: `unit ${index}`, status: 'completed' as const, conclusion: index === 110 ? 'failure' : 'success' }
  })
  host.data.addItem('ada/quay', { kind: 'pull', runs })
  const checks = await read<PullChecks>('checks', { number: '1' })
  expect(checks.summary).toMatchObject({ state: 'failure', total: 120, failure: 1 })
  expect(checks.runs.filter(({ conclusion }) => conclusion === 'failure')).toMatchObject([{ name: 'unit 110' }])
})

test('a long conversation shows how it began and its newest replies, and words find a reviewer, label or branch', async () => {
  // The first comment opens the thread and the other 59 are replies. Of these the newest 50 stay,
  // "Reply 10" to "Reply 59", and the 9 in between are only counted: 1 + 9 + 50 = 60.
  const comments = Array.from({ length: 60 }, (_, index) => host.data.comment('ben', `Reply ${index}`))
  const thread = { id: 'thread-1', path: 'lamp.ts', line: 3, isResolved: false, comments }
  host.data.addItem('ada/quay', {
    kind: 'pull',
    threads: [thread],
    reviewers: ['ada'],
    reviews: [{ ...host.data.comment('ben', 'Fine.'), verdict: 'approved', sha: 'sha-1' }],
  })
  const detail = await read<TrackerDetail>('reference', { kind: 'pull', number: '1' })
  const [found] = detail.comments
  const { replies, missingReplies } = found!.thread!
  expect([found!.body, missingReplies, replies.length, replies.at(-1)!.body]).toEqual(['Reply 0', 9, 50, 'Reply 59'])
  // Who has already reviewed comes before who is still asked, the order in which listReviewers
  // joins the two lists.
  expect(detail.pull!.reviewers.map(({ login, isAsked }) => [login, isAsked])).toEqual([
    ['ben', false],
    ['ada', true],
  ])
  expect(await read('reviewers', { query: 'be' })).toMatchObject({ reviewers: [{ id: 'ben' }] })
  expect(await read('labels', { query: 'bu' })).toMatchObject({ labels: [{ name: 'bug' }] })
  expect([await read('branches', { query: 'mai' }), await read('branches', { query: 'x' })]).toEqual([
    { branches: ['main'] },
    { branches: [] },
  ])
})

test('one’s own pull request is found among those of many branches of the same name', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  room.git(room.project, 'remote', 'add', 'origin', 'git@github.com:ada/quay.git')
  host.data.addRepository('ben/quay')
  host.data.addItem('harbor/quay', { kind: 'pull', head: 'main', headRepo: 'ada/quay' })
  // Twelve younger pull requests have the same head name but come from ben's repository. Taking
  // only the newest few of that name would miss number 1, the one whose head is in the fork.
  for (let count = 0; count < 12; count++) host.data.addItem('harbor/quay', { kind: 'pull', head: 'main', headRepo: 'ben/quay' })
  const branches = [{ directory: room.project, branch: 'main' }]
  expect((await room.call<BranchPulls>('POST', `${calls}/branch-pulls`, {}, { branches })).body.statuses).toMatchObject([
    { state: 'known', pull: { number: 1, owner: 'harbor' } },
  ])
})

test('a file is read as it is at a commit', async () => {
  // The space in the path checks that it survives being put into an address, on the way to the
  // server and on to the host.
  host.data.find('ada/quay')!.files = { 'src/a lamp.ts': 'bright\n' }
  expect(await read('file', { path: 'src/a lamp.ts', ref: 'sha-1' })).toEqual({ text: 'bright\n' })
})

test('a diff that is too large for its host is left out', async () => {
  host.data.addItem('ada/quay', { kind: 'pull' })
  // Stands for a diff the host declines to give. The call still has to succeed, with isCut saying
  // that something is left out.
  host.data.find('ada/quay')!.diff = null
  expect(await read('diff', { number: '1' })).toEqual({ diff: '', isCut: true })
})

test.each([
  ['https://github.com/user-attachments/assets/lamp', 200],
  ['https://private.githubusercontent.com/lamp.png', 200],
  ['https://github.com/ada/quay', 404],
  ['https://elsewhere.example/lamp.png', 404],
  ['http://127.0.0.1/lamp.png', 404],
])('the picture %s is answered with %i', async (url, status) => {
  const { provider, instance, accountId } = quay
  const answer = await room.get(`${calls}/picture`, { provider, instance, accountId, url })
  // The body is read only for a picture that is delivered. For the others both sides hold false,
  // so the status alone decides.
  expect([answer.status, status === 200 && (await answer.text())]).toEqual([status, status === 200 && 'lamp'])
})

test('the states of what is in view come in the order of the question', async () => {
  host.data.addItem('ada/quay', { kind: 'issue', title: 'Lamp', state: 'closed', stateReason: 'completed' })
  host.data.addItem('harbor/quay', { kind: 'pull', number: 5, mergeState: 'dirty' })
  // Asked in an order that fits neither the repositories nor the numbers. Issue 9 doesn't exist,
  // and its null has to keep the place, or the state of issue 1 would be taken for that of issue
  // 9.
  const items = [
    { ...quay, kind: 'pull', owner: 'harbor', number: 5 },
    { ...quay, kind: 'issue', number: 9 },
    { ...quay, kind: 'issue', number: 1 },
  ]
  const { states } = (await room.call<ItemStates>('POST', `${calls}/item-states`, {}, { items })).body
  expect(states).toMatchObject([
    { kind: 'pull', state: 'open', mergeable: false, mergeableState: 'dirty' },
    null,
    { kind: 'issue', state: 'completed', title: 'Lamp' },
  ])
})

test('a pull request is created once, whatever breaks on the way', async () => {
  const create = { type: 'create-pull', title: 'New lamp', body: '', base: 'main', head: 'lamp', draft: true } as const
  // The host carries out the named call but its answer gets lost, so the server can't know whether
  // the pull request exists.
  host.breaksOff = 'POST /repos/ada/quay/pulls'
  expect(await act(create, 'the-first-key')).toMatchObject({ status: 502 })
  host.breaksOff = null
  // Both repeat the lost request at the same moment with its key. Each has to find what was
  // already made and say so by replayed, instead of making a second one.
  const [again, joined] = await Promise.all([act(create, 'the-first-key'), act(create, 'the-first-key')])
  expect([again.body, joined.body]).toMatchObject([
    { number: 1, replayed: true },
    { number: 1, replayed: true },
  ])
  // A key belongs to one request. With another title it is turned down, since an answer for the
  // first would be wrong for this one.
  expect(await act({ ...create, title: 'Another' }, 'the-first-key')).toMatchObject({ status: 400 })
  // A new key is a new wish, so this one does reach the host, whose own objection is passed on.
  expect(await act(create)).toMatchObject({ status: 422, body: { error: expect.stringContaining('already exists') } })
  expect(host.data.find('ada/quay')!.items).toMatchObject([{ title: 'New lamp', isDraft: true }])
  expect(told).toContainEqual({ instance: 'github.com', owner: 'ada', repo: 'quay', number: 1 })
  expect(await read<RepositoryFacts>('repository', {})).toMatchObject({
    defaultBranch: 'main',
    upstream: { owner: 'harbor' },
    mergeMethods: ['squash', 'merge'],
  })
})

test('each change reaches the host once, and none goes by what nobody has seen', async () => {
  const item = host.data.addItem('ada/quay', {
    kind: 'pull',
    isDraft: true,
    labels: ['bug'],
    reviewers: ['ben'],
    threads: [{ id: 'thread-1', path: 'lamp.ts', line: 3, isResolved: false, comments: [host.data.comment('ben', 'Why?')] }],
  })
  const number = item.number
  // Each of these would leave a visible double if it were sent again after a lost answer. They are
  // paired with the host call that is to break, as replies go through GraphQL and the others
  // through REST.
  const lost: [TrackerAction, string][] = [
    [{ type: 'comment', kind: 'pull', number, body: 'Done.\n' }, 'POST /repos/ada/quay/issues/1/comments'],
    [{ type: 'reply', number, threadId: 'thread-1', body: 'So.' }, 'POST /graphql'],
    [{ type: 'review', number, headSha: 'sha-1', verdict: 'approve', body: 'Fine.' }, 'POST /repos/ada/quay/pulls/1/reviews'],
  ]
  for (const [action, call] of lost) {
    host.breaksOff = call
    const key = crypto.randomUUID()
    expect(await act(action, key)).toMatchObject({ status: 502 })
    host.breaksOff = null
    expect(await act(action, key)).toMatchObject({ status: 200, body: { replayed: true } })
  }
  // The thread began with one comment, so 2 means a single reply. Blind repeats would give 2, 3
  // and 2.
  expect([item.comments.length, item.threads[0]!.comments.length, item.reviews.length]).toEqual([1, 2, 1])

  const changes: TrackerAction[] = [
    { type: 'mark-ready', number, headSha: 'sha-1' },
    { type: 'change-labels', kind: 'pull', number, add: ['help wanted'], remove: ['bug', 'gone'] },
    { type: 'change-reviewers', number, add: ['ada'], remove: ['ben'] },
    { type: 'resolve-thread', number, threadId: 'thread-1', resolved: true },
    { type: 'edit-pull', number, title: 'Bright lamp' },
  ]
  // One after another, each with a fresh key, so replayed has to be false: nothing of this was
  // done before.
  for (const action of changes) expect(await act(action)).toMatchObject({ status: 200, body: { number, replayed: false } })
  expect(item).toMatchObject({
    isDraft: false,
    labels: ['help wanted'],
    reviewers: ['ada'],
    threads: [{ isResolved: true }],
    title: 'Bright lamp',
  })

  // The head is "sha-1", so whoever sends "older" has decided on a state that has since changed.
  // Both are refused before anything is written.
  for (const action of [
    { type: 'merge', number, headSha: 'older', method: 'squash' },
    { type: 'review', number, headSha: 'older', verdict: 'approve', body: '' },
  ] satisfies TrackerAction[])
    expect(await act(action)).toMatchObject({ status: 409, body: { code: 'HEAD_MOVED' } })
  // An array in toMatchObject has to match in length, so this also proves that no second review
  // was added.
  expect(item).toMatchObject({ isMerged: false, reviews: [{}] })
  expect(await act({ type: 'merge', number, headSha: 'sha-1', method: 'squash' })).toMatchObject({ status: 200, body: { replayed: false } })
  expect(item.isMerged).toBe(true)
  // Another device has asked the same.
  expect(await act({ type: 'merge', number, headSha: 'sha-1', method: 'squash' })).toMatchObject({
    status: 200,
    body: { number, replayed: true },
  })
  expect(await act({ type: 'start-thread', number, body: 'Here' })).toMatchObject({ status: 400 })
})
