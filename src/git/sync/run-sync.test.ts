/*
 * Runs merges, commits and pushes against a stubbed `fetch` and the real stores, to check when
 * each counts as over and which commit is sent. The store begins with the commit `before`, while
 * the stubbed server answers `after`, so the shown commit tells whether a refresh has arrived.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { GitStatus } from '../../contract/git'
import { createGitCommit } from '../api/changes-api'
import { mergeBranch } from '../merging/merging-api'
import { isUnderWay, showRemotes, showTransfer, useTransfersStore } from '../network/transfers-store'
import { watchStatus } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { pushBranch } from './run-sync'

const directory = '/project'
const status: GitStatus = { current: 'idea', commit: 'before', tracking: null, ahead: 0, behind: 0, isClean: true, files: [] }
const endpoint = { displayUrl: 'https://code.example/origin', fingerprint: 'origin' }
const shownCommit = () => useGitStore.getState().directories.get(directory)?.status?.commit

let stopWatching = () => {}
let pushed: string[] = []
/**
 * The stub calls it anew for each status request, so a test can replace it after the setup.
 */
let readStatus: () => Promise<GitStatus>

beforeEach(() => {
  pushed = []
  readStatus = async () => ({ ...status, commit: 'after' })
  const answer = async (request: Request) => {
    const { pathname } = new URL(request.url)
    if (pathname.endsWith('/status')) return readStatus()
    if (pathname.endsWith('/merge')) return { conflict: false, conflictFiles: [] }
    if (pathname.endsWith('/commit')) return { branch: 'idea', commit: 'after' }
    // Only the commit is recorded. The request then falls through to a promise that never settles,
    // so no answer ends the transfer.
    if (pathname.endsWith('/network-operations') && request.method === 'POST') pushed.push((await request.json()).target.commit)
    return new Promise(() => {})
  }
  vi.stubGlobal('fetch', async (input: string, init?: RequestInit) =>
    Response.json(await answer(new Request(new URL(input, 'http://server.test'), init))),
  )
  useGitStore.getState().changeDirectory(directory, { isGitRepo: true, branch: 'idea', status })
  showRemotes(directory, [{ name: 'origin', fetch: endpoint, push: endpoint }])
  stopWatching = watchStatus(directory, { showsLines: false })
})

afterEach(() => {
  stopWatching()
  // The push of one test gets no answer and would still stand in the store as under way for the
  // next.
  showTransfer(directory, null)
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test('a merge is over when the window shows what it has left', async () => {
  await mergeBranch(directory, 'main', { current: 'idea' })
  expect(shownCommit()).toBe('after')
})

test('whoever publishes right after a commit sends it, too', async () => {
  await createGitCommit(directory, { message: 'New', files: [], stage: false })
  // The commit is made, but the window doesn't show it yet. The push has to cope with exactly this
  // gap.
  expect(shownCommit()).toBe('before')
  void pushBranch(directory, { remote: 'origin', branch: 'idea' })
  // The click shows before git has said what there is to send.
  expect([pushed, isUnderWay(useTransfersStore.getState().transfers.get(directory))]).toEqual([[], true])
  // `after` shows that the push waited for the refreshed status and took its commit from there,
  // not from the click.
  await vi.waitFor(() => expect(pushed).toEqual(['after']))
})

test('a merge is over, too, when the status never comes', async () => {
  vi.useFakeTimers()
  // The merge itself is still answered at once and only the status hangs, so a minute of fake time
  // has to be enough to end the wait.
  readStatus = () => new Promise(() => {})
  const merging = mergeBranch(directory, 'main', { current: 'idea' })
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await merging).toMatchObject({ conflict: false })
})
