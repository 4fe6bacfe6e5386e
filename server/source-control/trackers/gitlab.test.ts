/*
 * Tries the source control routes for GitLab against a host service that runs within the test.
 * Before each test a new room and a new host are started, two projects are added, one a fork of
 * the other, and an account signs in with a token. The tests then put items straight into
 * `host.data`, call the routes through `read`, `act` or `room.call`, and compare both the answers
 * and what the host holds afterwards. Nothing is carried over from one test to the next, so
 * numbers given by the host start anew.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { z } from 'zod'
import { gitlabInstance } from '../../../src/contract/source-control'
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
import { listPatchedFiles } from '../../../src/lib/patched-files'
import { serveTestRoom, type TestRoom } from '../../files/test-room'
import { noteBegunFrom, noteStrangeWork } from '../../git/branches/strange-work'
import { sourceControlRoom } from '../routes'
import { startHostService } from '../test-host-service'

let room: TestRoom
let host: Awaited<ReturnType<typeof startHostService>>

const calls = '/api/source-control'
/**
 * Found by the name of the route. Routes without an entry here, such as `file`, `branches` and
 * `reviewers`, are read without a check of their form.
 */
const schemas: Record<string, z.ZodType> = {
  references: referencePageSchema,
  reference: trackerDetailSchema,
  checks: pullChecksSchema,
  diff: pullDiffSchema,
  repository: repositoryFactsSchema,
}
/**
 * The owner has a slash of its own, as GitLab allows groups within groups. Code that splits a path
 * at its first slash would fail here. `path` has to stay owner and repo joined.
 */
const beacon = { ...gitlabInstance, accountId: '1', owner: 'tools/platform', repo: 'beacon' }
const path = 'tools/platform/beacon'

// The order counts: the environment must know the address of the host before the token is sent,
// because signing in already needs the host. HOME points into the room, so settings looked up
// there aren't those of whoever runs the tests.
beforeEach(async () => {
  room = await serveTestRoom([sourceControlRoom], { notices: { publish: () => {} } })
  host = await startHostService()
  Object.assign(room.services.environment, { hostServiceUrl: host.address })
  vi.stubEnv('HOME', room.disk)
  vi.stubEnv('PATH', '/usr/bin:/bin')
  host.data.addRepository('lights/beacon')
  host.data.addRepository(path, { parent: 'lights/beacon' })
  await room.call('POST', `${calls}/auth/token`, {}, { ...gitlabInstance, token: 'token-ada' })
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
  await host.close()
})

/**
 * Status and error are compared in one step, so a failing call shows its message and not just a
 * number. The body is returned as it came; parsing it only proves that it fits the schema.
 */
const read = async <Answer>(name: string, query: Record<string, string> = {}) => {
  const { status, body } = await room.call<Answer>('GET', `${calls}/${name}`, { ...beacon, ...query })
  expect([status, body.error]).toEqual([200, undefined])
  // Windows take nothing else.
  schemas[name]?.parse(body)
  return body
}
/**
 * Without a key of its own, each call counts as a new change. Tests that repeat a change pass the
 * same key twice.
 */
const act = (action: TrackerAction, idempotencyKey: string = crypto.randomUUID()) => {
  return room.call<ActResult>('POST', `${calls}/act`, {}, { context: beacon, idempotencyKey, action })
}

test('merge requests are listed, found and read in the form of pull requests', async () => {
  // Odd numbers go to the fork and even ones to the project it came from, so a right order from 40
  // down to 1 shows that the two lists are merged across pages.
  for (let count = 1; count <= 40; count++)
    host.data.addItem(count % 2 ? path : 'lights/beacon', { kind: 'issue', number: count, title: `Lamp ${count}` })
  const numbers: number[] = []
  let cursor: string | null = ''
  // The first cursor is an empty string, which is falsy and therefore not sent; null ends the
  // loop.
  while (cursor !== null) {
    const page: ReferencePage = await read('references', { kind: 'issue', ...(cursor && { cursor }) })
    numbers.push(...page.items.map(({ number }) => number))
    cursor = page.cursor
  }
  // A page that repeated or skipped an item at its border would show up here, since the whole list
  // is compared.
  expect(numbers).toEqual(Array.from({ length: 40 }, (_, index) => 40 - index))

  host.data.addItem(path, {
    kind: 'pull',
    number: 7,
    title: 'Draft: New lamp',
    isDraft: true,
    labels: ['bug'],
    mergeState: 'dirty',
    headRepo: 'lights/beacon',
    reviewers: ['ben'],
    comments: [host.data.comment('ada', 'Please look.')],
    runs: [{ name: 'unit', status: 'completed', conclusion: 'failure' }],
    threads: [
      {
        id: 'thread-1',
        path: 'lamp.ts',
        line: 3,
        isResolved: true,
        comments: [host.data.comment('ben', 'Why?'), host.data.comment('ada', 'So.')],
      },
    ],
  })
  const address = `https://gitlab.com/${path}/-/merge_requests/7#note_1`
  // `!7` and a full address already say that a merge request is meant, so they find it even when
  // issues were asked for. Plain words like "new" are looked up in the titles, regardless of case.
  for (const [kind, query] of [
    ['pull', '!7'],
    ['issue', '!7'],
    ['pull', address],
    ['issue', address],
    ['pull', 'new'],
  ] as const) {
    expect((await read<ReferencePage>('references', { kind, query })).items).toMatchObject([
      {
        number: 7,
        labels: [{ name: 'bug', color: 'd73a4a' }],
        headRepo: { owner: 'lights', repo: 'beacon' },
        sourceRepo: { owner: 'tools/platform', source: 'origin' },
      },
    ])
  }
  // The path is right but the host is another, so nothing may be found: number 7 alone is not
  // enough.
  expect(await read('references', { kind: 'pull', query: `https://code.example.org/${path}/-/merge_requests/7` })).toEqual({
    items: [],
    cursor: null,
  })

  const detail = await read<TrackerDetail>('reference', { kind: 'pull', number: '7' })
  // A thread becomes one entry: its first comment carries the place in the file, and the later
  // ones are its replies.
  expect(detail.comments).toMatchObject([
    { body: 'Please look.' },
    { body: 'Why?', path: 'lamp.ts', line: 3, thread: { id: 'thread-1', resolved: true, replies: [{ body: 'So.' }] } },
  ])
  // Ben was asked but has given no review, so a review is still required. The state 'dirty' given
  // above also makes the request not mergeable.
  expect(detail.pull).toMatchObject({
    mergeable: false,
    mergeableState: 'dirty',
    reviewDecision: 'review_required',
    reviewers: [{ id: '2', login: 'ben', isAsked: true }],
    additions: 5,
    changedFiles: 1,
    checks: { state: 'failure' },
  })
  expect(await read<PullChecks>('checks', { number: '7' })).toMatchObject({
    headSha: 'sha-7',
    runs: [{ name: 'unit', workflowName: 'test', conclusion: 'failure', output: { summary: 'Too dark' } }],
    summary: { failure: 1 },
  })
  expect(await read('diff', { number: '7' })).toEqual({
    isCut: false,
    diff: 'diff --git a/lamp.ts b/lamp.ts\n--- a/lamp.ts\n+++ b/lamp.ts\n@@ -1 +1 @@\n-dark\n+bright\n',
  })
  expect(await read<RepositoryFacts>('repository')).toMatchObject({ upstream: { owner: 'lights' }, mergeMethods: ['merge', 'squash'] })
  expect(await read('reviewers', { query: 'be' })).toMatchObject({ reviewers: [{ id: '2', login: 'ben' }] })
  expect(await read('branches', { query: 'mai' })).toEqual({ branches: ['main'] })
})

test('a file is read as it is at a commit', async () => {
  host.data.find(path)!.files = { 'src/a lamp.ts': 'bright\n' }
  // The path has a slash and a space, so it arrives whole only if both are encoded on the way to
  // the host.
  expect(await read('file', { path: 'src/a lamp.ts', ref: 'sha-7' })).toEqual({ text: 'bright\n' })
})

test('a file whose changes GitLab keeps to itself is named as such, and newer servers tell them', async () => {
  host.data.addItem(path, { kind: 'pull' })
  // The diff changes between the two reads below, so both ask for a fresh one. The item was added
  // without a number and is the first, hence number 1.
  const readFiles = async () => listPatchedFiles((await read<{ diff: string }>('diff', { number: '1', fresh: '1' })).diff)
  // Null makes the host keep the changes to itself. The file still has to be listed, marked as
  // left out, instead of vanishing from the diff.
  host.data.find(path)!.diff = null
  expect(await readFiles()).toMatchObject([{ path: 'lamp.ts', change: 'M', isLeftOut: true }])
  host.data.find(path)!.diff = 'diff --git a/lamp.ts b/lamp.ts\n--- a/lamp.ts\n+++ b/lamp.ts\n@@ -1 +1 @@\n-dark\n+bright\n'
  const [whole] = await readFiles()
  expect(whole).toMatchObject({ path: 'lamp.ts', insertions: 1 })
  // The mark must be missing altogether; a value of false would fail here too.
  expect(whole).not.toHaveProperty('isLeftOut')
})

test('checks of GitLab say no better than its pipeline, and name what others have found', async () => {
  // `from` tells where a run stands at the host: in the pipeline itself when left out, in a child
  // pipeline, outside of GitLab, or nowhere.
  const run = (name: string, conclusion: string, from?: 'child' | 'outside' | 'nowhere') => ({
    name,
    status: 'completed' as const,
    conclusion,
    from,
  })
  host.data.addItem(path, {
    kind: 'pull',
    runs: [run('unit', 'success'), run('deploy', 'failure', 'child'), run('scan', 'failure', 'outside')],
  })
  // This failure belongs to no job that could be listed. An empty list would look as if nothing
  // were wrong, so the pipeline itself has to appear as a failed run, named "Pipeline #2".
  host.data.addItem(path, { kind: 'pull', runs: [run('typing error', 'failure', 'nowhere')] })
  const [first, second] = [await read<PullChecks>('checks', { number: '1' }), await read<PullChecks>('checks', { number: '2' })]
  expect(first.runs.map(({ name, conclusion }) => `${name} ${conclusion}`)).toEqual(['unit success', 'deploy failure', 'scan failure'])
  expect(second).toMatchObject({ runs: [{ name: 'Pipeline #2', conclusion: 'failure' }], summary: { state: 'failure' } })
})

test('what the project was forked from may be closed to the account', async () => {
  host.data.addItem(path, { kind: 'issue', title: 'Lamp' })
  // A closed parent must not spoil the whole list: the items of the fork still come, and the
  // parent is named in `hiddenUpstream`.
  host.data.find('lights/beacon')!.isHidden = true
  expect(await read('references', { kind: 'issue' })).toMatchObject({
    items: [{ title: 'Lamp' }],
    hiddenUpstream: 'lights/beacon',
  })
})

test('branches and items tell how they stand', async () => {
  room.git(room.project, 'init', '--initial-branch=lamp')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  // The project on disk leads to GitLab through this remote, so its address has to match `path`.
  room.git(room.project, 'remote', 'add', 'origin', `https://gitlab.com/${path}.git`)
  host.data.addItem('lights/beacon', { kind: 'pull', number: 3, head: 'lamp', headRepo: path })
  // The same branch name in the same project, but not from the fork. Only number 3 has its head in
  // `path`, so number 4 must not be taken for the branch on disk.
  host.data.addItem('lights/beacon', { kind: 'pull', number: 4, head: 'lamp' })
  host.data.addItem(path, { kind: 'issue', number: 5, state: 'closed' })
  const branches = [{ directory: room.project, branch: 'lamp' }]
  expect((await room.call<BranchPulls>('POST', `${calls}/branch-pulls`, {}, { branches })).body.statuses).toMatchObject([
    { state: 'known', pull: { number: 3, owner: 'lights' } },
  ])
  // Number 5 exists as an issue only. GitLab counts issues and merge requests separately, so
  // asking for merge request 5 gives null, in its own place in the list.
  const items = [
    { ...beacon, kind: 'issue', number: 5 },
    { ...beacon, kind: 'pull', number: 5 },
  ]
  expect((await room.call<ItemStates>('POST', `${calls}/item-states`, {}, { items })).body.states).toMatchObject([
    { kind: 'issue', state: 'completed' },
    null,
  ])
})

test('a branch that came with a request of somebody else has that one, also when their repository is gone', async () => {
  room.git(room.project, 'init', '--initial-branch=pr-4')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  room.git(room.project, 'remote', 'add', 'origin', `https://gitlab.com/${path}.git`)
  // The head is called "main" and the local branch "pr-4", so a search by name can't connect them;
  // the note written below has to.
  host.data.addItem(path, { kind: 'pull', number: 4, head: 'main' })
  // Another account was in use when it came.
  await noteStrangeWork(room.project, 'pr-4', { pull: { context: { ...beacon, accountId: 'former' }, number: 4 } })
  // A branch merely begun from the request is work of its own, so "next" must not show request 4
  // as its own.
  await noteBegunFrom(room.project, 'next', { pull: { context: beacon, number: 4 } })
  const branches = ['pr-4', 'next'].map((branch) => ({ directory: room.project, branch }))
  expect((await room.call<BranchPulls>('POST', `${calls}/branch-pulls`, {}, { branches })).body.statuses).toMatchObject([
    { pull: { number: 4 }, place: { context: beacon, isOfOthers: true } },
    { pull: null },
  ])
})

test('each change reaches GitLab once, and none goes by what nobody has seen', async () => {
  const create = { type: 'create-pull', title: 'New lamp', body: '', base: 'main', head: 'lamp', draft: true } as const
  const encoded = encodeURIComponent(path)
  // The host breaks off at the named call, so the first try ends in 502. The second uses the same
  // key and has to be answered as replayed. The comparison near the end of the test shows that the
  // host holds each text just once.
  const lostOnce = async (action: TrackerAction, call: string) => {
    const key = crypto.randomUUID()
    host.breaksOff = `POST v4/projects/${encoded}/${call}`
    expect(await act(action, key)).toMatchObject({ status: 502 })
    host.breaksOff = null
    expect(await act(action, key)).toMatchObject({ status: 200, body: { number: 1, replayed: true } })
  }
  await lostOnce(create, 'merge_requests')
  const [item] = host.data.find(path)!.items
  await lostOnce({ type: 'comment', kind: 'pull', number: 1, body: 'Done.' }, 'merge_requests/1/notes')
  await lostOnce({ type: 'start-thread', number: 1, body: 'Why?' }, 'merge_requests/1/discussions')
  // The host gives the id when the thread is started, so the reply has to come after it.
  const threadId = item!.threads[0]!.id
  await lostOnce({ type: 'reply', number: 1, threadId, body: 'So.' }, `merge_requests/1/discussions/${threadId}/notes`)

  const headSha = item!.headSha
  // A proxy before it wants a sign-in of its own.
  for (const trouble of [200, 401]) {
    host.trouble = trouble
    expect(await act({ type: 'comment', kind: 'pull', number: 1, body: 'Lost?' })).toMatchObject({ status: 502 })
    expect(await act({ type: 'merge', number: 1, headSha, method: 'merge' })).toMatchObject({ status: 502 })
  }
  host.trouble = null
  // The second approval has to succeed although the account has approved already. It leaves one
  // review in the list below but posts its text as a further comment.
  const changes: TrackerAction[] = [
    { type: 'mark-ready', number: 1, headSha },
    { type: 'review', number: 1, headSha, verdict: 'approve', body: 'Fine.' },
    { type: 'review', number: 1, headSha, verdict: 'approve', body: 'Still fine.' },
    { type: 'change-labels', kind: 'pull', number: 1, add: ['bug'], remove: [] },
    { type: 'change-reviewers', number: 1, add: ['2'], remove: [] },
    { type: 'resolve-thread', number: 1, threadId, resolved: true },
  ]
  for (const action of changes) expect(await act(action)).toMatchObject({ status: 200, body: { number: 1, replayed: false } })
  // `item` is the host's own object, so it shows the changes made since it was fetched. Lists must
  // match in length as well, which proves that "Lost?" was never posted.
  expect(item).toMatchObject({
    title: 'New lamp',
    isDraft: false,
    labels: ['bug'],
    reviewers: ['ben'],
    reviews: [{ author: 'ada' }],
    comments: [{ body: 'Done.' }, { body: 'Fine.' }, { body: 'Still fine.' }],
    threads: [{ isResolved: true, comments: [{ body: 'Why?' }, { body: 'So.' }] }],
  })
  // An outdated head has to be refused before the right one is tried; once merged, the request
  // could no longer show this.
  expect(await act({ type: 'merge', number: 1, headSha: 'older', method: 'merge' })).toMatchObject({
    status: 409,
    body: { code: 'HEAD_MOVED' },
  })
  expect(await act({ type: 'merge', number: 1, headSha, method: 'squash' })).toMatchObject({ status: 200 })
  expect(item!.isMerged).toBe(true)
})
