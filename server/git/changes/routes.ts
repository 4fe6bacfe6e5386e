/*
 * Connects the HTTP calls about changes in a checkout to the functions that do the work. Reads are
 * plain routes that take their arguments from the query or the body and answer JSON. Most changes
 * go through one shared helper, which pairs a name and a request schema with a handler. Stopping a
 * change, trusting a folder and removing a lock are routes of their own and find their checkout
 * through the other finder.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Hono } from 'hono'
import {
  changesStateRequestSchema,
  chooseSideRequestSchema,
  commitRequestSchema,
  revertRequestSchema,
  stageRequestSchema,
} from '../../../src/contract/git-changes'
import { applyHunkRequestSchema } from '../../../src/contract/git-hunks'
import { writePath } from '../../files/paths'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import { changeCalls, readCount, type CheckoutFinders } from '../git-calls'
import { readLog } from '../history/log'
import { requireBranch } from '../history/merging'
import { bringBackAtEnd } from '../history/waiting-stash'
import { changeCheckout, runChange, stopChange } from '../run/change-checkout'
import { readCheckoutState, stateOfChanges } from './changes-state'
import { chooseSide } from './choose-side'
import { commit } from './commit'
import { readDiff, readWholeDiff } from './diffs'
import { applyHunk } from './hunks'
import { revertFiles } from './revert'
import { findChanges, stageFiles, unstageFiles } from './stage'

export function enterChangeCalls(http: Hono, finders: CheckoutFinders): void {
  const { checkoutOf, ownCheckoutOf } = finders
  const enterChange = changeCalls(http, finders)

  http.get('/api/git/diff', async (context) => {
    const { path, from, staged, since, until, context: lines } = context.req.query()
    // An empty path is refused like a missing one.
    if (!path) throw new HttpFailure(400, 'Which file?')
    const request = { path, from, isStaged: staged === 'true', since, until, contextLines: readCount(lines, 3, 1_000_000) }
    return answerJson(await readDiff(await checkoutOf(context), request))
  })

  http.get('/api/git/whole-diff', async (context) => {
    const { staged, since, until, commit } = context.req.query()
    return answerJson(await readWholeDiff(await checkoutOf(context), { isStaged: staged === 'true', since, until, commit }))
  })

  http.get('/api/git/log', async (context) => {
    const { maxCount, from, to } = context.req.query()
    return answerJson(await readLog(await checkoutOf(context), { maxCount: readCount(maxCount, 100, 200_000), from, to }))
  })

  http.post('/api/git/changes-state', async (context) => {
    const { paths } = await readBody(context.req.raw, changesStateRequestSchema)
    const checkout = await checkoutOf(context)
    // For given paths the state comes from the same two calls that revertFiles makes before it
    // touches a file, so a state read here can be sent along with a revert and compared there.
    // Without paths it covers the whole checkout.
    return answerJson({
      state: await (paths ? stateOfChanges(checkout.root, await findChanges(checkout, paths)) : readCheckoutState(checkout)),
    })
  })

  // With isBulk, outdated submodules are left out instead of being staged at their old commits.
  enterChange('stage', stageRequestSchema, (checkout, { paths, isBulk }, signal) => stageFiles(checkout, paths, { isBulk, signal }))
  // Shares the schema of staging, but isBulk has no effect here.
  enterChange('unstage', stageRequestSchema, (checkout, { paths }, signal) => unstageFiles(checkout, paths, signal))
  enterChange('choose-side', chooseSideRequestSchema, chooseSide)
  enterChange('revert', revertRequestSchema, revertFiles)
  // A commit may end a merge.
  enterChange('commit', commitRequestSchema, async (checkout, request, signal) => {
    // Awaited before the commit starts, so a failure here leaves nothing committed.
    await requireBranch(checkout, request.current)
    // The commit is handed over as a function, so that it runs inside bringBackAtEnd and not
    // before it.
    return bringBackAtEnd(checkout, () => commit(checkout, request, signal))
  })
  enterChange('apply-hunk', applyHunkRequestSchema, applyHunk)

  http.post('/api/git/stop', async (context) => {
    stopChange(await ownCheckoutOf(context))
    return answerJson({ success: true })
  })

  http.post('/api/git/trust', async (context) => {
    const { root } = await ownCheckoutOf(context)
    // This goes into the user's global configuration, since git ignores safe.directory in a
    // repository's own. With --add, folders entered earlier stay, and a repeated call adds a
    // second equal entry.
    await runChange(root, ['config', '--global', '--add', 'safe.directory', writePath(root)])
    return answerJson({ success: true })
  })

  http.delete('/api/git/lock', async (context) => {
    const checkout = await ownCheckoutOf(context)
    // With force, a lock that is already gone counts as success.
    await changeCheckout(checkout, () => rm(join(checkout.ownData, 'index.lock'), { force: true }))
    return answerJson({ success: true })
  })
}
