/*
 * Lets the user choose between merge and rebase and pick a branch, then brings the current branch
 * up to date with it. The dialog holds whether something runs, and the panel derives a default
 * target from the git store until the user picks one. A run first fetches the remote of the
 * target, if it has one, and then hands the merge or rebase to `runOperation`. The phases leave
 * rows in the step log, and two refs let the stop button reach a run that is waiting.
 */
import { useEffect, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { branchLabel } from '../branches/branch-name'
import { BranchSelect } from '../branches/branch-select'
import { readRecentBranches } from '../branches/recent-branches'
import { useBaseBranch } from '../branches/use-base-branch'
import { stopGitChange } from '../changes/stop-change'
import { cancelShownTransfer, isTransferring } from '../network/run-transfer'
import { isUnderWay, useTransfersStore } from '../network/transfers-store'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { fetchRemote } from '../sync/run-sync'
import { mergeBranch, rebaseOnto } from './merging-api'
import { OperationSteps, useOperationSteps } from './operation-steps'
import { runOperation } from './run-operation'

type UpdateBranchDialogProps = {
  directory: string
  open: boolean
  /**
   * Puts the branch of the original first even if the known state doesn't count the current one as
   * behind it.
   */
  isFromOriginal?: boolean
  onOpenChange: (open: boolean) => void
}

/** Brings the current branch up to date with another one. */
export function UpdateBranchDialog({ directory, open, isFromOriginal = false, onOpenChange }: UpdateBranchDialogProps) {
  // Held here and not in the panel, because the dialog itself has to refuse to close while
  // something runs.
  const [isRunning, setRunning] = useState(false)
  return (
    <Dialog open={open} onOpenChange={(next) => !isRunning && onOpenChange(next)}>
      <DialogContent>
        <UpdateBranchPanel
          {...{ isFromOriginal, isRunning, setRunning }}
          directory={normalizePath(directory)}
          onDone={() => onOpenChange(false)}
        />
      </DialogContent>
    </Dialog>
  )
}

/** For whoever asked at the original of a fork. That may have more than the last fetch has told. */
export function UpdateFromOriginalDialog(props: Omit<UpdateBranchDialogProps, 'isFromOriginal'>) {
  return <UpdateBranchDialog {...props} isFromOriginal />
}

/**
 * `as const` keeps the two kinds as literal types, which `setKind` needs. The keys of the texts
 * are built from them too.
 */
const kinds = [
  { kind: 'merge', icon: 'git-merge' },
  { kind: 'rebase', icon: 'git-branch' },
] as const

type PanelProps = {
  directory: string
  isFromOriginal: boolean
  isRunning: boolean
  setRunning: (isRunning: boolean) => void
  onDone: () => void
}

/**
 * `directory` is the key into the stores, so it has to come normalized, as the dialog passes it:
 * another spelling could miss the entry.
 */
function UpdateBranchPanel({ directory, isFromOriginal, isRunning, setRunning, onDone }: PanelProps) {
  const { t } = useI18n()
  const branches = useGitStore((state) => state.directories.get(directory)?.branches)
  // An agent may switch meanwhile. What was chosen here isn't for the branch that it takes next.
  const [current] = useState(() => useGitStore.getState().directories.get(directory)?.branch ?? '')
  const [kind, setKind] = useState<'merge' | 'rebase'>('merge')
  // Null until the user picks; up to then the target follows what the stores learn.
  const [chosen, setChosen] = useState<string | null>(null)
  const base = useBaseBranch(directory)
  // The main branch has no base. It follows a branch of the remote, and takes in what was done on others.
  const { tracking, behind = 0 } = branches?.branches[current] ?? {}
  const [recent] = useState(() => readRecentBranches(directory))
  // A recent branch counts just while the current one isn't behind what it tracks. With `behind`
  // at 3 this is false, and without a source or base the target becomes the tracked branch.
  const last = behind === 0 && recent.find((name) => name !== current && branches?.all.includes(name))
  // Of a fork, the original: it may have gone on since it was last asked, and what the fork has of it comes from there.
  const original = useGitStore((state) => state.directories.get(directory)?.status?.upstreamComparison)
  // With a base, its name has to be that of the original's branch. Without one, the branches must
  // be loaded and the current one not behind, so that its own remote comes first otherwise.
  const isCopy = base.ref ? base.name === original?.branch : branches && behind === 0
  const source = original && (isFromOriginal || original.behind > 0 || isCopy) ? `remotes/${original.remote}/${original.branch}` : ''
  // The first that isn't empty wins: the user's choice, the original, the base, a recent branch,
  // the tracked one. If none is there, the target is empty and the button to begin stays disabled.
  const target = chosen ?? (source || base.ref || last || (tracking ? `remotes/${tracking}` : ''))
  useEffect(() => void fetchBranches(directory), [directory])

  const label = branchLabel(target)
  // The slash at the end keeps a remote `origin` from matching `remotes/origin-2/main`. A local
  // branch matches none, and then nothing is fetched.
  const remote = useTransfersStore((state) => state.remotes.get(directory))?.find(({ name }) => target.startsWith(`remotes/${name}/`))
  const log = useOperationSteps()
  // A fetch of its own has to come first, and there is one transfer at a time.
  const isWaiting = useTransfersStore((state) => isUnderWay(state.transfers.get(directory))) && !isRunning
  // Refs, since a run keeps the values of the render in which it began and would not see a state
  // that changes later.
  const isStopped = useRef(false)
  const isFetching = useRef(false)
  // What has to be stopped depends on the phase. The flag outlasts the call: it prevents the
  // question after a fetch and another try after a lost answer.
  const stop = () => {
    isStopped.current = true
    if (isFetching.current) void cancelShownTransfer(directory)
    else void stopGitChange(directory)
  }
  /** What others have pushed since belongs to it. Without a connection the user decides. */
  const fetchFirst = async () => {
    const runtime = captureRuntime()
    if (!remote) return true
    isFetching.current = true
    const hasNews = await fetchRemote(directory, remote)
    isFetching.current = false
    if (hasNews) return runtime.isCurrent()
    // A fetch that the user stopped also ends up here, and asking whether to go on without it
    // would make no sense.
    return (
      !isStopped.current &&
      runtime.isCurrent() &&
      confirmQuestion.ask({
        title: t('gitView.branch.notFetchedTitle', { remote: remote.name }),
        message: t('gitView.branch.notFetchedMessage', { branch: label }),
        action: t(`gitView.operation.begin.${kind}`),
      })
    )
  }
  const run = async () => {
    // Asked anew at the click, as `isWaiting` is only as recent as the last render.
    if (isTransferring(directory)) return
    setRunning(true)
    // Left over from a stopped run, it would suppress the question and the tries of this one.
    isStopped.current = false
    log.clear()
    if (remote) log.begin(t('gitView.branch.step.fetch', { remote: remote.name }))
    const goesOn = await fetchFirst()
    // The reason comes from the store, and without one the step counts as done. For a local branch
    // no step is running, so this changes nothing. If the user goes on after a failed fetch, its
    // row stays above the next.
    log.end(useTransfersStore.getState().transfers.get(directory)?.transfer?.error?.message)
    if (!goesOn) return setRunning(false)
    log.begin(t(`gitView.branch.step.${kind}`, { branch: label, current }))
    // May be called several times: with a stash, after strange work was allowed, or after a lost
    // answer. Target and branch remain those of the click, while `isStopped` is read at the time
    // of asking.
    const begin = (stash?: string) =>
      (kind === 'merge' ? mergeBranch : rebaseOnto)(directory, target, { stash, current, isStopped: () => isStopped.current })
    const name = t(`gitView.operation.of.${kind}`, { name: label })
    const tellSuccess = () =>
      void toast.success(t(kind === 'merge' ? 'gitView.branch.merged' : 'gitView.branch.rebased', { branch: label }))
    // The reason of a failure goes into the running row here, in place of the usual notice.
    const hasHappened = await runOperation(directory, name, begin, undefined, (error) => log.end(explainFailure(error)), tellSuccess)
    setRunning(false)
    // After a failure the row is already settled and stays to be read. It is still running when
    // the user declined or nothing was new, and then it vanishes.
    if (!hasHappened) return log.drop()
    // Conflicts count as happened too, so the dialog also closes for them.
    onDone()
  }
  // While something runs, the choices are locked and the cancel button becomes the one that stops
  // it.
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('gitView.branch.updateTitle')}</DialogTitle>
        <DialogDescription>{t('gitView.branch.updateDescription', { branch: current })}</DialogDescription>
      </DialogHeader>
      <div role="radiogroup" aria-label={t('gitView.branch.operation')} className="grid gap-2 sm:grid-cols-2">
        {kinds.map(({ kind: option, icon }) => (
          <label
            key={option}
            className={mergeClassNames(
              'relative flex cursor-pointer flex-col gap-1 rounded-lg border p-3 hover:bg-hover has-focus-visible:outline-2 has-focus-visible:outline-focus',
              option === kind && 'border-primary bg-selection hover:bg-selection',
            )}
          >
            <span className="flex items-center gap-1.5 font-medium">
              <input
                type="radio"
                name="kind"
                className="sr-only"
                checked={option === kind}
                disabled={isRunning}
                onChange={() => setKind(option)}
              />
              <Icon name={icon} />
              {t(`gitView.operation.begin.${option}`)}
            </span>
            <span className="text-meta text-muted-foreground">{t(`gitView.branch.${option}Description`)}</span>
          </label>
        ))}
      </div>
      <div className="grid gap-1.5">
        <span className="text-meta font-medium text-muted-foreground">
          {t(kind === 'merge' ? 'gitView.branch.branchToMerge' : 'gitView.branch.branchToRebaseOnto')}
        </span>
        <BranchSelect
          directory={directory}
          branches={(branches?.all ?? []).filter((name) => name !== current)}
          value={target}
          onChange={setChosen}
          label={t('gitView.branch.selectBranch')}
          disabled={isRunning}
        />
      </div>
      <OperationSteps steps={log.steps} />
      {isWaiting && (
        <p role="status" className="text-meta text-muted-foreground">
          {t('gitView.branch.updateWaits')}
        </p>
      )}
      <DialogFooter>
        <Button size="sm" variant="outline" onClick={isRunning ? stop : onDone}>
          {t(isRunning ? 'gitView.commit.stop' : 'gitView.common.cancel')}
        </Button>
        <Button size="sm" disabled={!target || isRunning || isWaiting} onClick={() => void run()}>
          {isRunning && <Spinner />}
          {t(`gitView.operation.begin.${kind}`)}
        </Button>
      </DialogFooter>
    </>
  )
}
