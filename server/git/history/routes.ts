/*
 * Binds the HTTP calls about commits, merging, stashes and picks between branches to the functions
 * that run git. A reading call finds its checkout from the request, checks the query and answers
 * JSON. Most changing calls go through enterChange, which hands a handler the checkout, the parsed
 * body and a signal. Handlers that begin an operation run it inside runOverStash, and those that
 * end one use bringBackAtEnd, so that changes put away at the beginning can return at the end.
 * Work on the stashes themselves runs inside changeRepository.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { Hono } from 'hono'
import {
  applyCommitRequestSchema,
  createStashRequestSchema,
  integrateRequestSchema,
  mergeRequestSchema,
  operationRequestSchema,
  rebaseRequestSchema,
  resetRequestSchema,
  stashRequestSchema,
  waitingPickRequestSchema,
} from '../../../src/contract/git-history'
import { findToChange } from '../../files/access'
import { readPath, resolveLinks } from '../../files/paths'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { requestDirectory } from '../../http/directory'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import { holdsNoFiles } from '../checkout'
import { changeCalls, readCount, requireQuery, type CheckoutFinders } from '../git-calls'
import { refuseToBringBack } from '../network/transfer'
import { remember } from '../remember'
import { changeRepository } from '../repository'
import { runChange, tryChange } from '../run/change-checkout'
import { readBranchBase, readRangeFiles } from './comparisons'
import { countLooseCommits, readCommit, readCommitDiff, readHistoryPage } from './history'
import { abortPick, continuePick, integrate, picksFolder, readIntegration } from './integrate'
import { abortOperation, applyCommit, continueOperation, merge, readConflictDetails, rebase, requireBranch, reset } from './merging'
import { applyStash, createStash, dropStash, readStashes } from './stashes'
import { bringBackAtEnd, runOverStash } from './waiting-stash'

export function enterHistoryCalls(http: Hono, finders: CheckoutFinders, services: Pick<Services, 'environment' | 'workspace'>): void {
  const { checkoutOf, ownCheckoutOf } = finders

  http.post('/api/git/init', async ({ req }) => {
    const folder = await findToChange(services.workspace, readPath(requestDirectory(req.raw)))
    // A folder that has all three names directly in it is laid out like git's own data, as a bare
    // repository is. It is refused before git writes anything there.
    if (['HEAD', 'objects', 'refs'].every((name) => existsSync(join(folder, name)))) throw holdsNoFiles()
    // Git exits with a failure when the setting has no value, and only then is "main" passed. An
    // --initial-branch option would override the user's own default.
    const hasWish = (await tryChange(folder, ['config', '--get', 'init.defaultBranch'])).isFine
    await runChange(folder, ['init', ...(hasWish ? [] : ['--initial-branch=main'])])
    return answerJson({ success: true })
  })

  http.get('/api/git/history', async (context) => {
    const { all, skip, count, version } = context.req.query()
    // Only the exact text "true" asks for all; "1" or a missing value counts as false.
    const page = { isAll: all === 'true', skip: readCount(skip, 0, Infinity), count: readCount(count, 200, 5_000), version }
    const checkout = await checkoutOf(context)
    const read = () => readHistoryPage(checkout, page)
    // Windows ask for the newest commits again whenever somebody comes back to them.
    const isUsual = page.skip === 0 && page.count <= 200 && !version
    // The key holds just the two values that can still differ: skip is 0 and version is empty for
    // a remembered page. So a request for 200 commits without "all" is kept as "history false
    // 200", while 201 commits, or any skip, are read anew.
    return answerJson(await (isUsual ? remember(checkout, `history ${page.isAll} ${page.count}`, read) : read()))
  })

  http.get('/api/git/commit', async (context) => {
    return answerJson(await readCommit(await checkoutOf(context), requireQuery(context, 'hash'), context.req.raw.signal))
  })

  http.get('/api/git/commit-diff', async (context) => {
    const [hash, path] = [requireQuery(context, 'hash'), requireQuery(context, 'path')]
    const file = { path, from: context.req.query('from'), contextLines: readCount(context.req.query('context'), 3, 1_000_000) }
    return answerJson(await readCommitDiff(await checkoutOf(context), hash, file))
  })

  http.get('/api/git/branch-base', async (context) => {
    return answerJson(await readBranchBase(await checkoutOf(context), requireQuery(context, 'branch')))
  })

  http.get('/api/git/range-files', async (context) => {
    // Several bases come in one parameter, parted by spaces: "a b" becomes two bases, and a single
    // one a list of one. A missing head is passed on as undefined.
    const bases = requireQuery(context, 'base').split(' ')
    return answerJson(await readRangeFiles(await checkoutOf(context), bases, context.req.query('head'), context.req.raw.signal))
  })

  http.get('/api/git/loose-commits', async (context) => answerJson({ count: await countLooseCommits(await checkoutOf(context)) }))

  http.get('/api/git/conflict-details', async (context) => answerJson(await readConflictDetails(await checkoutOf(context))))

  const enterChange = changeCalls(http, finders)
  // Both checks come before runOverStash, so a refusal leaves the user's changes in their files,
  // with no stash made. The second check needs both names and is left out when either is missing.
  enterChange('merge', mergeRequestSchema, async (checkout, { branch, stash, current, from }, signal) => {
    await requireBranch(checkout, current)
    if (from && current) await refuseToBringBack(checkout.root, current, from)
    return runOverStash(checkout, stash, signal, () => merge(checkout, branch, signal))
  })
  enterChange('rebase', rebaseRequestSchema, async (checkout, { onto, stash, current }, signal) => {
    await requireBranch(checkout, current)
    return runOverStash(checkout, stash, signal, () => rebase(checkout, onto, signal))
  })
  // The name in the address and the operation of git differ for a revert. "as const" keeps the
  // literal types, so applyCommit gets one of two known operations and not just a string.
  for (const [path, operation] of [
    ['cherry-pick', 'cherry-pick'],
    ['revert-commit', 'revert'],
  ] as const) {
    enterChange(path, applyCommitRequestSchema, async (checkout, { hash, stash, current }, signal) => {
      await requireBranch(checkout, current)
      return runOverStash(checkout, stash, signal, () => applyCommit(checkout, operation, hash, signal))
    })
  }
  enterChange('reset', resetRequestSchema, reset)
  // The answer is made inside the callback, so it passes through bringBackAtEnd, and a
  // restoreFailure can reach the caller along with the success.
  enterChange('operation/abort', operationRequestSchema, (checkout, { operation, state }) =>
    bringBackAtEnd(checkout, async () => {
      await abortOperation(checkout, operation, state)
      return { success: true }
    }),
  )
  // A bisect can be aborted by the call above but not continued here. It is refused before
  // bringBackAtEnd, so nothing that waits is touched.
  enterChange('operation/continue', operationRequestSchema, (checkout, { operation }, signal) => {
    if (operation === 'bisect') throw new HttpFailure(400, 'A search for a commit goes on in a terminal.')
    return bringBackAtEnd(checkout, () => continueOperation(checkout, operation, signal))
  })

  http.get('/api/git/stashes', async (context) => answerJson({ stashes: await readStashes(await checkoutOf(context)) }))

  // All checkouts of a repository share its stashes.
  enterChange('stashes', createStashRequestSchema, async (checkout, { message }, signal) => {
    // The commit is null when there was nothing to put away, which is an answer and no error.
    return { commit: await changeRepository(checkout, () => createStash(checkout, message, signal)) }
  })
  enterChange('stashes/apply', stashRequestSchema, (checkout, { commit }, signal) => {
    return changeRepository(checkout, () => applyStash(checkout, commit, false, signal))
  })
  // Differs from apply by the flag alone: the stash is dropped once it has been applied. If
  // conflicts are left, applyStash throws before it gets there, so the stash stays in the list.
  enterChange('stashes/pop', stashRequestSchema, (checkout, { commit }, signal) => {
    return changeRepository(checkout, () => applyStash(checkout, commit, true, signal))
  })
  // Stashes are named by their commit, since their numbers shift. The number is looked up right
  // before the drop, which is why that has to stay inside changeRepository too.
  enterChange('stashes/drop', stashRequestSchema, (checkout, { commit }) => changeRepository(checkout, () => dropStash(checkout, commit)))

  http.get('/api/git/integration', async (context) => {
    const branches = { sourceBranch: requireQuery(context, 'sourceBranch'), targetBranch: requireQuery(context, 'targetBranch') }
    return answerJson(await readIntegration(await checkoutOf(context), branches, context.req.raw.signal))
  })
  http.post('/api/git/integration', async (context) => {
    const request = await readBody(context.req.raw, integrateRequestSchema)
    const home = await resolveLinks(join(services.environment.dataDirectory, picksFolder))
    return answerJson(await integrate(await ownCheckoutOf(context), home, request))
  })
  http.post('/api/git/integration/continue', async (context) => {
    // The directory in the body is that of the waiting pick. The checkout is found from the
    // request itself.
    const { directory } = await readBody(context.req.raw, waitingPickRequestSchema)
    return answerJson(await continuePick(await ownCheckoutOf(context), readPath(directory)))
  })
  http.post('/api/git/integration/abort', async (context) => {
    const { directory } = await readBody(context.req.raw, waitingPickRequestSchema)
    await abortPick(await ownCheckoutOf(context), readPath(directory))
    return answerJson({ success: true })
  })
}
