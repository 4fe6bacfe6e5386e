/*
 * Offers the actions for one commit of the history and carries them out one at a time. A click
 * builds a question from the action's texts, then takes one of three ways: a merging operation, a
 * checkout, or a reset. `running` is set before the question shows and cleared after the work, so
 * it also holds back a second action while the first still waits for an answer. Naming a new
 * branch replaces the whole row of buttons with a field until it is created or cancelled.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import type { HistoryCommit, MergeResult } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import type { ConfirmDialogOptions } from '../../ui/dialogs/confirm-dialog'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { createBranch } from '../api/branches-api'
import { getChangesState } from '../api/changes-api'
import { askBesideSessions } from '../ask-beside-sessions'
import { normalizeBranchName } from '../branches/branch-name'
import { switchBranch } from '../branches/switch-branch'
import { beginAmending } from '../changes/amend'
import { useCommitWork } from '../changes/commit-store'
import { cherryPick, mergeBranch, rebaseOnto, resetTo, revertCommit } from '../merging/merging-api'
import { actSeen, runOperation } from '../merging/run-operation'
import { useGitStore } from '../state/git-store'

type Action = 'checkout' | 'cherryPick' | 'revert' | 'merge' | 'rebase' | 'resetSoft' | 'resetMixed' | 'resetHard'

/**
 * Actions listed here share one signature and go through `runOperation`. Checkout and the resets
 * are missing on purpose: `perform` tells them apart by that.
 */
const operations: Partial<
  Record<Action, (directory: string, hash: string, options: { stash?: string; current: string }) => Promise<MergeResult>>
> = {
  cherryPick,
  revert: revertCommit,
  merge: mergeBranch,
  rebase: rebaseOnto,
}
const modes = { resetSoft: 'soft', resetMixed: 'mixed', resetHard: 'hard' } as const

/** What can be done with a commit. Each asks first. */
export function CommitActions({ directory, commit: { hash, subject } }: { directory: string; commit: HistoryCommit }) {
  const { t } = useI18n()
  const current = useGitStore((state) => state.directories.get(directory)?.branch) ?? 'HEAD'
  // The selector answers a plain boolean, so other changes of the status don't draw this again.
  // While something in the folder needs attention no commit counts as the last one, which also
  // hides amending.
  const isLast = useGitStore((state) => {
    const status = state.directories.get(directory)?.status
    return status?.commit === hash && !status.attentionReason
  })
  const [running, setRunning] = useState<Action | 'createBranch' | null>(null)
  const isCommitting = useCommitWork(directory).running === 'commit'
  /** Null: nobody is naming a branch. */
  const [name, setName] = useState<string | null>(null)
  // The button is gone while the field shows. When the field goes, the focus falls back to the
  // body, which contains the button again, so the button gets it. If another element outside has
  // the focus, it doesn't contain the button and keeps it.
  const opener = useRef<HTMLButtonElement>(null)
  const wasNaming = useRef(false)
  useLayoutEffect(() => {
    // Whoever has gone elsewhere meanwhile stays there.
    if (wasNaming.current && name === null && document.activeElement?.contains(opener.current)) opener.current?.focus()
    wasNaming.current = name !== null
  }, [name])
  const shortHash = hash.slice(0, 8)

  const act = async (action: Action) => {
    if (running) return
    // The three resets share title and button text but each has its own message. The casts only
    // satisfy the typed keys of `t`: the key at runtime is that of the real action.
    const question = {
      title: t(`gitView.history.actions.${action === 'checkout' || action in operations ? (action as 'checkout') : 'reset'}`),
      message: `${shortHash} ${subject}\n\n${t(`gitView.history.actions.${action}Confirm`, { hash: shortHash, branch: current })}`,
      action: t(`gitView.history.actions.${action in modes ? 'reset' : (action as 'checkout')}`),
      destructive: action === 'resetHard',
    }
    setRunning(action)
    await perform(action, question)
    setRunning(null)
  }
  // The question is asked in a different place on each way: `runOperation` is handed it, checkout
  // asks it directly, and a reset asks through `askBesideSessions`.
  const perform = async (action: Action, question: ConfirmDialogOptions) => {
    const begin = operations[action]
    if (begin) {
      const name = t(`gitView.operation.of.${action as 'merge'}`, { name: shortHash })
      await runOperation(directory, name, (stash) => begin(directory, hash, { stash, current }), question)
    } else if (action === 'checkout') {
      if (await confirmQuestion.ask(question)) await switchBranch(directory, hash, { isCommit: true })
    } else {
      // Only the three resets get this far, which is what the cast on `modes` rests on. A new
      // action needs an entry in `operations` or a branch above, or it would be sent as a reset
      // without a mode.
      const body = { hash, mode: modes[action as keyof typeof modes], branch: current }
      const reset = (state?: string) => actSeen(directory, () => resetTo(directory, { ...body, state }))
      const ask = (asked: ConfirmDialogOptions) => askBesideSessions(directory, asked)
      // Only the hard reset is destructive, so only it reads the state of the changes around its
      // question. Soft and mixed call `reset` without a state, and a no ends them without a
      // request.
      const done = question.destructive
        ? askBeforeLoss({ describe: () => question, readState: () => getChangesState(directory), act: reset, ask })
        : ask(question).then((isMeant) => (isMeant ? reset() : undefined))
      // A failed reset ends as a toast here, so `act` goes on and frees the buttons.
      await done.catch(tell)
    }
  }
  const tell = (error: Error) => void toast.failure(t('gitView.branch.updateFailed'), error)
  // The normalised name decides whether the button works and is also what gets sent, not the text
  // as typed. Nobody naming a branch counts as an empty name.
  const usable = normalizeBranchName(name ?? '')
  const create = async () => {
    if (!usable || running) return
    setRunning('createBranch')
    // Only success closes the field. After a failure the typed name stays for another try.
    await createBranch(directory, usable, hash).then(() => setName(null), tell)
    setRunning(null)
  }
  // Disabled they would lose the focus that comes back to them from the menu and the question.
  const isWaiting = running !== null || undefined
  // `aria-disabled` doesn't stop clicks: the check of `running` in `act` does.
  const button = (action: Action) => (
    <Button key={action} size="xs" variant="outline" aria-disabled={isWaiting} onClick={() => void act(action)}>
      {running === action && <Spinner />}
      {t(`gitView.history.actions.${action as 'checkout'}`)}
    </Button>
  )
  if (name !== null) {
    return (
      <div className="mv-touch-buttons flex max-w-100 items-center gap-1.5 py-1.5">
        <Input
          autoFocus
          inputSize="compact"
          value={name}
          placeholder={t('gitView.branch.newBranchPlaceholder')}
          aria-label={t('gitView.branch.newBranchPlaceholder')}
          onChange={(event) => setName(event.target.value)}
          onKeyDown={(event) => {
            // Enter and Escape belong to the input method while it composes: they must neither
            // create the branch nor close the field.
            if (isImeComposing(event)) return
            if (event.key === 'Enter') void create()
            if (event.key !== 'Escape') return
            // The dialog around it stays.
            event.stopPropagation()
            setName(null)
          }}
        />
        <Button size="sm" disabled={!usable || running !== null} onClick={() => void create()}>
          {t('gitView.branch.create')}
        </Button>
        <Button size="sm" variant="ghost" onClick={() => setName(null)}>
          {t('gitView.common.cancel')}
        </Button>
      </div>
    )
  }
  return (
    <div role="group" aria-label={t('gitView.history.actionsAria')} className="mv-touch-buttons flex flex-wrap gap-1.5 py-1.5">
      {isLast && (
        <Button size="xs" variant="outline" disabled={running !== null || isCommitting} onClick={() => void beginAmending(directory, hash)}>
          {t('gitView.history.actions.amend')}
        </Button>
      )}
      {button('checkout')}
      <Button ref={opener} size="xs" variant="outline" aria-disabled={isWaiting} onClick={() => !running && setName('')}>
        {t('gitView.history.actions.createBranch')}
      </Button>
      {/* The branch has its own last commit already. */}
      {(isLast ? (['revert'] as const) : (['cherryPick', 'revert', 'merge', 'rebase'] as const)).map(button)}
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <Button size="xs" variant="outline" aria-disabled={isWaiting}>
            {t('gitView.history.actions.reset')}
          </Button>
        </DropdownMenuTrigger>
        <DropdownMenuContent>
          {(['resetSoft', 'resetMixed', 'resetHard'] as const).map((action) => (
            <DropdownMenuItem key={action} disabled={isWaiting} onClick={() => void act(action)}>
              {t(`gitView.history.actions.${action}`)}
            </DropdownMenuItem>
          ))}
        </DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
}
