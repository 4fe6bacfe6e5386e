import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Hono } from 'hono'
import {
  checkoutRequestSchema, commitRequestSchema, createBranchRequestSchema, deleteBranchRequestSchema, gitAuthorSchema,
  renameBranchRequestSchema, revertRequestSchema, stageRequestSchema,
} from '../../../src/contract/git-changes'
import { writePath } from '../../files/paths'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Services } from '../../services'
import { checkOut, createBranch, deleteBranch, renameBranch } from '../branches/change-branches'
import type { Checkout } from '../checkout'
import { changeCalls, readCount, type CheckoutFinders } from '../git-calls'
import { readLog } from '../history/log'
import { changeRepository } from '../repository'
import { changeCheckout, runChange, stopChange } from './change-checkout'
import { commit } from './commit'
import { readDiff } from './diffs'
import { revertFiles } from './revert'
import { stageFiles, unstageFiles } from './stage'

export function enterChangeCalls(http: Hono, finders: CheckoutFinders, { notices }: Pick<Services, 'notices'>): void {
  const { checkoutOf, ownCheckoutOf } = finders
  const enterChange = changeCalls(http, finders)
  /** Windows name worktrees by their branches. */
  const announceBranches = ({ root }: Checkout) => notices.publish('morvalen:worktree-changed', { directories: [writePath(root)], at: Date.now() })

  http.get('/api/git/diff', async (context) => {
    const { path, from, staged, since, context: lines } = context.req.query()
    if (!path) throw new HttpFailure(400, 'Which file?')
    const request = { path, from, isStaged: staged === 'true', since, contextLines: readCount(lines, 3, 1_000_000) }
    return answerJson(await readDiff(await checkoutOf(context), request))
  })

  http.get('/api/git/log', async (context) => {
    const { maxCount, from, to } = context.req.query()
    return answerJson(await readLog(await checkoutOf(context), { maxCount: readCount(maxCount, 100, 200_000), from, to }))
  })

  enterChange('stage', stageRequestSchema, (checkout, { paths }, signal) => stageFiles(checkout, paths, signal))
  enterChange('unstage', stageRequestSchema, (checkout, { paths }, signal) => unstageFiles(checkout, paths, signal))
  enterChange('revert', revertRequestSchema, (checkout, { paths, scope }, signal) => revertFiles(checkout, paths, scope, signal))
  enterChange('commit', commitRequestSchema, commit)
  enterChange('checkout', checkoutRequestSchema, async (checkout, request, signal) => {
    await checkOut(checkout, request, signal)
    announceBranches(checkout)
  })

  http.post('/api/git/stop', async (context) => {
    stopChange(await ownCheckoutOf(context))
    return answerJson({ success: true })
  })

  http.put('/api/git/author', async (context) => {
    const { name, email } = await readBody(context.req.raw, gitAuthorSchema)
    const { root } = await ownCheckoutOf(context)
    await runChange(root, ['config', '--global', 'user.name', name])
    await runChange(root, ['config', '--global', 'user.email', email])
    return answerJson({ success: true })
  })

  http.post('/api/git/trust', async (context) => {
    const { root } = await ownCheckoutOf(context)
    await runChange(root, ['config', '--global', '--add', 'safe.directory', writePath(root)])
    return answerJson({ success: true })
  })

  http.delete('/api/git/lock', async (context) => {
    const checkout = await ownCheckoutOf(context)
    await changeCheckout(checkout, () => rm(join(checkout.ownData, 'index.lock'), { force: true }))
    return answerJson({ success: true })
  })

  http.post('/api/git/branches', async (context) => {
    const { name, startPoint } = await readBody(context.req.raw, createBranchRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeRepository(checkout, () => createBranch(checkout, name, startPoint))
    return answerJson({ success: true })
  })

  http.put('/api/git/branches', async (context) => {
    const { oldName, newName } = await readBody(context.req.raw, renameBranchRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeRepository(checkout, () => renameBranch(checkout, oldName, newName))
    announceBranches(checkout)
    return answerJson({ success: true })
  })

  http.delete('/api/git/branches', async (context) => {
    const { branch, force } = await readBody(context.req.raw, deleteBranchRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeRepository(checkout, () => deleteBranch(checkout, branch, force === true))
    return answerJson({ success: true })
  })
}
