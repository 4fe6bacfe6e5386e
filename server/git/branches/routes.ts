/*
 * Registers the HTTP calls that list, count, change and check out branches. Each call finds its
 * checkout from the request. Creating, renaming, deleting and noting a base then run inside
 * `changeRepository`, while the switch to another branch goes through `changeCalls` and gets a
 * signal. Of the changes, only a switch and a rename are announced to the windows, after the work
 * is done.
 */
import type { Hono } from 'hono'
import { unpushedRequestSchema } from '../../../src/contract/git'
import {
  checkoutRequestSchema,
  createBranchRequestSchema,
  deleteBranchRequestSchema,
  noteBranchBaseRequestSchema,
  renameBranchRequestSchema,
} from '../../../src/contract/git-changes'
import { writePath } from '../../files/paths'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { listVariablesIn } from '../../projects/project-variables'
import type { Services } from '../../services'
import type { Checkout } from '../checkout'
import { changeCalls, type CheckoutFinders } from '../git-calls'
import { requireCommit } from '../history/log'
import { remember } from '../remember'
import { changeRepository, listWorktrees } from '../repository'
import { countUnpushed, readBranches } from './branches'
import { checkOut, createBranch, deleteBranch, renameBranch } from './change-branches'
import { noteCreatedFrom, readCreatedFrom } from './created-from'

export function enterBranchCalls(
  http: Hono,
  finders: CheckoutFinders,
  services: Pick<Services, 'notices' | 'settings' | 'variables' | 'worktrees'>,
): void {
  const { notices } = services
  const { checkoutOf, ownCheckoutOf } = finders
  /** Windows name worktrees by their branches. */
  const announceBranches = ({ root }: Checkout) =>
    notices.publish('morvalen:worktree-changed', { directories: [writePath(root)], at: Date.now() })

  http.get('/api/git/branches', async (context) => {
    const checkout = await checkoutOf(context)
    const onlyLocal = context.req.query('remote') === 'local'
    // The flag is part of the key, so the short and the full list are remembered apart, as
    // `branches true` and `branches false`. The note is read second because it needs the current
    // branch that `readBranches` finds.
    return answerJson(
      await remember(checkout, `branches ${onlyLocal}`, async () => {
        const branches = await readBranches(checkout.root, { onlyLocal })
        return { ...branches, createdFromBranch: await readCreatedFrom(checkout.root, branches.current) }
      }),
    )
  })

  http.post('/api/git/unpushed-counts', async (context) => {
    const { branches } = await readBody(context.req.raw, unpushedRequestSchema)
    return answerJson({ counts: await countUnpushed((await checkoutOf(context)).root, branches) })
  })

  changeCalls(http, finders)('checkout', checkoutRequestSchema, async (checkout, request, signal) => {
    // The callback leaves it to `checkOut` whether and when the variables are read. It names this
    // root, the one that `madeFor` answers, or this one again where there is none, and every
    // worktree that `listWorktrees` gives, so a path can come twice.
    await checkOut(checkout, request, signal, async () => {
      const { root } = checkout
      const checkouts = await listWorktrees(root)
      return listVariablesIn(services, [root, services.worktrees.madeFor(root) ?? root, ...checkouts.map(({ path }) => path)])
    })
    // A switch that throws never gets here, so a failed one is not announced.
    announceBranches(checkout)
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

  http.put('/api/git/branch-base', async (context) => {
    const { branch, base } = await readBody(context.req.raw, noteBranchBaseRequestSchema)
    const checkout = await ownCheckoutOf(context)
    // The full name keeps a tag or a hash from passing for a branch: `topic` is looked up as
    // `refs/heads/topic`. This comes before the note, so that nothing is written when it throws.
    await requireCommit(checkout.root, `refs/heads/${branch}`)
    await changeRepository(checkout, () => noteCreatedFrom(checkout.root, branch, base))
    return answerJson({ success: true })
  })

  http.delete('/api/git/branches', async (context) => {
    const { branch, force } = await readBody(context.req.raw, deleteBranchRequestSchema)
    const checkout = await ownCheckoutOf(context)
    await changeRepository(checkout, () => deleteBranch(checkout, branch, force === true))
    return answerJson({ success: true })
  })
}
