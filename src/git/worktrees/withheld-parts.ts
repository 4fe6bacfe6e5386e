import { programsUnseen } from '../../contract/git-changes'
import type { WithheldParts } from '../../contract/git-worktrees'
import { translateNow } from '../../i18n/translate-now'
import type { ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { waitForWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'
import { allowWithheldParts, getWithheldParts } from './worktrees-api'

// The work of a stranger could start programs by its mere files. The server leaves those out of a new worktree, and asks before they come
// into a checkout that has all of its files.

const noticeOf = (directory: string) => `withheld parts of ${directory}`

/** For a worktree that was just made. Later the view of git tells of it. */
export async function tellWithheldParts(directory: string): Promise<void> {
  const runtime = captureRuntime()
  await waitForWorktreeBootstrap(directory, 'setup')
  if (!(await getWithheldParts(directory)) || !runtime.isCurrent()) return
  toast.info(translateNow('session.newWorktree.trust.withheld'), {
    id: noticeOf(directory),
    description: translateNow('session.newWorktree.trust.leftOut'),
    duration: 20_000,
    action: { label: translateNow('session.newWorktree.trust.show'), onClick: () => runtime.isCurrent() && void askToAllow(directory) },
  })
}

/** Answers whether the checkout is whole now, or the next pull can bring all. */
export async function askToAllow(directory: string): Promise<boolean> {
  const runtime = captureRuntime()
  try {
    const withheld = await getWithheldParts(directory)
    if (!withheld || !runtime.isCurrent()) return !withheld
    // On a phone it would cover the question.
    toast.dismiss(noticeOf(directory))
    const isAllowed = await ask(withheld, withheld.of === 'checkout' ? translateNow('session.newWorktree.trust.skip') : undefined)
    if (!isAllowed || !runtime.isCurrent()) return false
    await allowWithheldParts(directory, withheld)
    toast.dismiss(noticeOf(directory))
    return true
  } catch (error) {
    if (runtime.isCurrent()) toast.failure(translateNow('session.newWorktree.trust.title'), error)
    return false
  }
}

/** What the server has refused with "programs-unseen" may be sent again with this digest. Null: the user would rather not. */
export async function askAboutUnseen({ answer }: ServerCallError): Promise<string | null> {
  const { withheld } = programsUnseen.parse(answer)
  return (await ask(withheld)) ? withheld.digest : null
}

function ask({ commands, variables, files }: WithheldParts, decline?: string): Promise<boolean> {
  const lists = [
    { label: translateNow('session.newWorktree.trust.commands'), entries: commands },
    { label: translateNow('session.newWorktree.trust.variables'), entries: variables },
    { label: translateNow('session.newWorktree.trust.files'), entries: [...files].sort((one, other) => rankOf(one) - rankOf(other)) },
  ]
  return confirmQuestion.ask({
    title: translateNow('session.newWorktree.trust.title'),
    message: translateNow('session.newWorktree.trust.reason'),
    lists: lists.filter(({ entries }) => entries.length > 0),
    action: translateNow('session.newWorktree.trust.run'),
    decline,
  })
}

/** What runs by itself comes before what lies beside it. */
const rankOf = (file: string) => (/(^|\/)\.opencode\/(?!plugins?\/|tools?\/|opencode\.jsonc?$|package\.json$)/i.test(file) ? 1 : 0)
