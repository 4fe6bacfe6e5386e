import type { WithheldParts } from '../../contract/git-worktrees'
import { translateNow } from '../../i18n/translate-now'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { waitForWorktreeSetup } from './worktree-setup'
import { allowWithheldParts, getWithheldParts } from './worktrees-api'

// The work of a stranger could start programs by its mere files. The server leaves those out of a new worktree.

/** For a worktree that was just made. Later the view of git tells of it. */
export async function tellWithheldParts(directory: string): Promise<void> {
  const runtime = captureRuntime()
  await waitForWorktreeSetup(directory)
  if (!(await getWithheldParts(directory)) || !runtime.isCurrent()) return
  toast.info(translateNow('session.newWorktree.trust.withheld'), {
    description: translateNow('session.newWorktree.trust.withheldHint'),
    duration: 20_000,
    action: { label: translateNow('session.newWorktree.trust.show'), onClick: () => runtime.isCurrent() && void askToAllow(directory) },
  })
}

const mostNames = 12

/** Answers whether the checkout is whole now. */
export async function askToAllow(directory: string): Promise<boolean> {
  const runtime = captureRuntime()
  try {
    const withheld = await getWithheldParts(directory)
    if (!withheld || !runtime.isCurrent()) return !withheld
    const isAllowed = await confirmQuestion.ask({
      title: translateNow('session.newWorktree.trust.title'),
      message: translateNow('session.newWorktree.trust.confirmation', { actions: listActions(withheld).join('\n') }),
      action: translateNow('session.newWorktree.trust.run'),
      decline: translateNow('session.newWorktree.trust.skip'),
    })
    if (!isAllowed || !runtime.isCurrent()) return false
    await allowWithheldParts(directory, withheld)
    return true
  } catch (error) {
    if (runtime.isCurrent()) toast.failure(translateNow('session.newWorktree.trust.title'), error)
    return false
  }
}

function listActions({ command, files }: WithheldParts): string[] {
  const more = files.length - mostNames
  return [
    ...(command ? [translateNow('session.newWorktree.trust.command', { command })] : []),
    ...files.slice(0, mostNames),
    ...(more > 0 ? [translateNow('session.newWorktree.trust.more', { count: more })] : []),
  ]
}
