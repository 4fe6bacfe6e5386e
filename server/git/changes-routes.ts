/*
 * Registers the HTTP calls for diffs, the log, staging, reverting, commits, git's global settings
 * and branches. Handlers that take a body parse it first, then find the checkout, then do the
 * work, so a malformed body changes nothing. Work on files and the index runs in `changeCheckout`,
 * which hands out a signal, and `stop` can end it from a second request. Making, renaming and
 * deleting branches runs in `changeRepository` instead.
 */
import { rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Context, Hono } from 'hono'
import {
  checkoutRequestSchema, commitRequestSchema, createBranchRequestSchema, deleteBranchRequestSchema, gitAuthorSchema,
  renameBranchRequestSchema, revertRequestSchema, stageRequestSchema,
} from '../../src/contract/git-changes'
import { answerJson } from '../files/calls'
import { writePath } from '../files/paths'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import { checkOut, createBranch, deleteBranch, renameBranch } from './change-branches'
import { changeCheckout, runChange, stopChange } from './change-checkout'
import type { Checkout } from './checkout'
import { commit } from './commit'
import { readDiff } from './diffs'
import { readLog } from './log'
import { changeRepository } from './repository'
import { revertFiles } from './revert'
import { stageFiles, unstageFiles } from './stage'

/** `checkoutOf` finds any folder's checkout, for reading; `ownCheckoutOf` only those of the workspace, which may be changed. */
export type CheckoutFinders = Record<'checkoutOf' | 'ownCheckoutOf', (context: Context) => Promise<Checkout>>

export function enterChangeCalls(http: Hono, { checkoutOf, ownCheckoutOf }: CheckoutFinders, { notices }: Pick<Services, 'notices'>): void {
  /** Windows name worktrees by their branches. */
  const announceBranches = ({ root }: Checkout) => notices.publish('morvalen:worktree-changed', { directories: [writePath(root)], at: Date.now() })

  http.get('/api/git/diff', async (context) => {
    // The query's `context` is the number of lines around a change. It gets another name here
    // because the handler's own argument is called `context` too.
    const { path, from, staged, since, context: lines } = context.req.query()
    if (!path) throw new HttpFailure(400, 'Which file?')
    // Without a number there are 3 lines of context, and more than 1,000,000 are cut to that.
    // `staged` counts only when it is the text `true`.
    const request = { path, from, isStaged: staged === 'true', since, contextLines: readCount(lines, 3, 1_000_000) }
    return answerJson(await readDiff(await checkoutOf(context), request))
  })

  http.get('/api/git/log', async (context) => {
    const { maxCount, from, to } = context.req.query()
    return answerJson(await readLog(await checkoutOf(context), { maxCount: readCount(maxCount, 100, 200_000), from, to }))
  })

  http.post('/api/git/stage', async (context) => {
    const { paths } = await readBody(context.req.raw, stageRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeCheckout(checkout, (signal) => stageFiles(checkout, paths, signal))
    return answerJson({ success: true })
  })

  http.post('/api/git/unstage', async (context) => {
    const { paths } = await readBody(context.req.raw, stageRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeCheckout(checkout, (signal) => unstageFiles(checkout, paths, signal))
    return answerJson({ success: true })
  })

  http.post('/api/git/revert', async (context) => {
    const { paths, scope } = await readBody(context.req.raw, revertRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeCheckout(checkout, (signal) => revertFiles(checkout, paths, scope, signal))
    return answerJson({ success: true })
  })

  http.post('/api/git/commit', async (context) => {
    const request = await readBody(context.req.raw, commitRequestSchema)
    const checkout = await ownCheckoutOf(context)
    return answerJson(await changeCheckout(checkout, (signal) => commit(checkout, request, signal)))
  })

  http.post('/api/git/stop', async (context) => {
    // Called directly and not within `changeCheckout`, since it is aimed at work that is still
    // running there.
    stopChange(await ownCheckoutOf(context))
    return answerJson({ success: true })
  })

  http.put('/api/git/author', async (context) => {
    const { name, email } = await readBody(context.req.raw, gitAuthorSchema)
    const { root } = await ownCheckoutOf(context)
    // Two commands, one after the other: if the second fails, the new name has already been
    // stored. `--global` makes both count for every repository of this user that doesn't set its
    // own.
    await runChange(root, ['config', '--global', 'user.name', name])
    await runChange(root, ['config', '--global', 'user.email', email])
    return answerJson({ success: true })
  })

  http.post('/api/git/trust', async (context) => {
    const { root } = await ownCheckoutOf(context)
    // `--add` keeps the directories that are already listed. A plain `config` would replace a
    // single value, and fail where there are several.
    await runChange(root, ['config', '--global', '--add', 'safe.directory', writePath(root)])
    return answerJson({ success: true })
  })

  http.delete('/api/git/lock', async (context) => {
    const checkout = await ownCheckoutOf(context)
    // `force` lets this succeed when the lock is already gone, so the call can be repeated. The
    // path starts at `ownData` and not at `.git` below the root, because in a linked worktree
    // `.git` is a file and the index lies elsewhere.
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
    // Only a real `true` forces. Without it, git refuses to delete a branch that isn't merged.
    await changeRepository(checkout, () => deleteBranch(checkout, branch, force === true))
    return answerJson({ success: true })
  })

  http.post('/api/git/checkout', async (context) => {
    const request = await readBody(context.req.raw, checkoutRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeCheckout(checkout, (signal) => checkOut(checkout, request, signal))
    announceBranches(checkout)
    return answerJson({ success: true })
  })
}

/**
 * Reads a count from a query, where everything is text. Missing text gives `usual`, what is no
 * whole number or is below zero fails with 400, and anything above `most` is cut without an error.
 * For the log, no text gives 100, `500000` gives 200,000, and `-1` or `2.5` is refused.
 */
export function readCount(text: string | undefined, usual: number, most: number): number {
  const count = Number(text ?? usual)
  if (!Number.isInteger(count) || count < 0) throw new HttpFailure(400, 'This is not a number of lines or commits.')
  return Math.min(count, most)
}
