/*
 * Moves the commits that one branch has and another lacks, and sees the user through conflicts on
 * the way. A plan is read for the source and target branch; it holds either commits to move or a
 * pick that waits, and that decides which of two views is drawn. Every action goes through `run`,
 * which blocks the buttons, reports the outcome and has the plan read again. So the views keep no
 * result of their own: what they show next comes from the new plan.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import type { ChangedFile, ConflictSide } from '../../contract/git'
import type { Integration, IntegrationResult, WaitingPick } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import type { TranslationKey } from '../../i18n/translate'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { changedFileBasename, normalizePath, resolvePath } from '../../lib/paths'
import type { Handoff } from '../../sessions/drafts/composer-input-store'
import { explainFailure } from '../../sessions/describe-failure'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { noteBranchBase } from '../api/branches-api'
import { getGitStatus } from '../api/repository-api'
import { askBesideSessions } from '../ask-beside-sessions'
import { BranchSelect } from '../branches/branch-select'
import { useBaseBranch } from '../branches/use-base-branch'
import { markResolved, resolveAsItIs } from '../changes/change-files'
import { settleIndexMoves } from '../changes/index-queue'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { chooseSide } from './choose-side'
import { buildPickHandoff } from './conflict-handoff'
import { findProjectForPath } from '../worktrees/draft-worktree'
import { aimAtCurrentSession, handToNewSession } from './hand-to-agent'
import { abortIntegration, continueIntegration, getIntegration, integrateCommits } from './integration-api'
import { leavePickFolder } from './leave-pick-folder'
import { SideItems } from './side-items'

type IntegrateDialogProps = { directory: string; open: boolean; onOpenChange: (open: boolean) => void }

/** Copies the commits of a worktree's branch to another branch. */
export function IntegrateDialog({ directory, open, onOpenChange }: IntegrateDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-xl">
        <IntegrateCommits directory={normalizePath(directory)} onDone={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * Limits only the rows that are drawn. All commits of the plan are moved.
 */
const mostShownCommits = 200

/**
 * Work that returns nothing was cancelled or has nothing to report; a rejection is shown with
 * failureText.
 */
type Run = (work: () => Promise<IntegrationResult | void>, failureText?: TranslationKey) => Promise<void>

/**
 * Holds the plan and the choice of target for both views. Source and folder are fixed when it
 * mounts, the target may change, and each change of it or of `revision` reads the plan again. The
 * old plan stays visible during a reread, unless another branch was chosen.
 */
function IntegrateCommits({ directory: opened, onDone }: { directory: string; onDone: () => void }) {
  const { t } = useI18n()
  // An agent may switch meanwhile. What it takes next has other commits.
  const [{ directory, branch: sourceBranch }] = useState(() => {
    const { status, branch } = useGitStore.getState().directories.get(opened) ?? {}
    // Opened in the folder where a pick waits, the dialog works for the worktree the commits came
    // from. Otherwise it takes the opened folder and its branch, or an empty name if none is
    // known.
    return status?.waitingPick?.from ?? { directory: opened, branch: branch ?? '' }
  })
  const known = useGitStore((state) => state.directories.get(directory))
  const base = useBaseBranch(directory)
  const [chosen, setChosen] = useState<string | null>(null)
  // The user's choice goes before the base branch, which may become known only after the first
  // drawing.
  const targetBranch = chosen ?? base.name
  // Null until the first answer and after another branch was chosen; with no failure the spinner
  // stands for it.
  const [plan, setPlan] = useState<Integration | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [isBusy, setBusy] = useState(false)
  // Raised to read the plan again when folder and branches are the same as before.
  const [revision, setRevision] = useState(0)
  useEffect(() => void fetchBranches(directory), [directory])
  useEffect(() => {
    // An empty name on either side leaves nothing to compare, so no plan is asked for.
    if (!sourceBranch || !targetBranch) return
    // Who changes the target quickly may get the answers in the wrong order; only the one for the
    // last choice counts.
    let isCurrent = true
    getIntegration(directory, { sourceBranch, targetBranch }).then(
      (next) => {
        if (!isCurrent) return
        setPlan(next)
        setFailure(null)
        // A pick that already waits dictates the target. If it differs from the present one, this
        // starts another read, now for the right branch.
        if (next.waiting) setChosen(next.waiting.targetBranch)
      },
      (error: unknown) => isCurrent && setFailure(explainFailure(error)),
    )
    return () => {
      isCurrent = false
    }
  }, [directory, sourceBranch, targetBranch, revision])

  // Runs one action from start to toast. A result with `moved` closes the dialog, one with
  // `waiting` switches to the conflict view, and none at all leaves the dialog open without a
  // toast. Errors are caught here, so callers may drop the promise.
  const run: Run = async (work, failureText = 'gitView.integrate.failedToMoveToast') => {
    setBusy(true)
    try {
      // Cancelled work gives undefined; the empty object lets it pass both branches below.
      const { moved, waiting } = (await work()) ?? {}
      // When a pick is continued, the commits go to the branch it was begun for.
      const branch = plan?.waiting?.targetBranch ?? targetBranch
      // Compared with undefined because 0 is an answer too: nothing was left to move, which is
      // told as information and not as success.
      if (moved !== undefined) {
        if (moved === 0) toast.info(t('gitView.integrate.nothingMoved', { branch }))
        else
          toast.success(
            t(byCount(moved, 'gitView.integrate.commitsMovedSingle', 'gitView.integrate.commitsMovedPlural'), { count: moved, branch }),
          )
        onDone()
      } else if (waiting) {
        // Until it is read below, another press would add them once more.
        setPlan((known) => known && { ...known, waiting })
        toast.info(t('gitView.integrate.conflict'))
      }
    } catch (error) {
      toast.failure(t(failureText), error)
    }
    // Reached after a failure as well. The plan is then read anew, since the work may have got
    // partway before it failed.
    setBusy(false)
    setRevision((count) => count + 1)
  }
  const commits = plan?.commits ?? []
  const move = () =>
    run(async () => {
      // The target branch may be checked out in a folder where sessions work. A no ends here with
      // nothing moved, and the plan stays on screen.
      if (plan?.targetDirectory && !(await askBesideSessions(plan.targetDirectory))) return
      // Sends the hashes of the plan that is shown, in its order, including those beyond the 200
      // rows.
      return integrateCommits(directory, { sourceBranch, targetBranch, commits: commits.map(({ hash }) => hash) })
    })
  // Choosing the same branch must keep the plan: the effect wouldn't run again for it, and the
  // spinner would stay.
  const choose = (branch: string) => {
    // The commits that another branch lacks are not these.
    if (branch !== targetBranch) setPlan(null)
    setChosen(branch)
    // Without it the same branch has to be chosen again next time.
    void noteBranchBase(directory, sourceBranch, branch).catch(() => {})
  }
  // Uncommitted files don't hold up the move; the user is only told that they are there.
  const changedFiles = known?.status?.files.length ?? 0
  // Only local branches can be a target, and the source can't be its own.
  const branches = (known?.branches?.all ?? []).filter((name) => !name.startsWith('remotes/') && name !== sourceBranch)
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('gitView.integrate.title')}</DialogTitle>
        <DialogDescription>{t('gitView.integrate.description', { branch: sourceBranch })}</DialogDescription>
      </DialogHeader>
      {plan?.waiting ? (
        <WaitingConflict waiting={plan.waiting} targetDirectory={plan.targetDirectory} {...{ directory, isBusy, run, onDone }} />
      ) : (
        <>
          <div className="grid gap-1.5">
            <span className="text-meta font-medium text-muted-foreground">{t('gitView.integrate.target')}</span>
            <BranchSelect
              {...{ directory, branches }}
              value={targetBranch}
              onChange={choose}
              label={t('gitView.integrate.target')}
              disabled={isBusy}
            />
          </div>
          {failure !== null && (
            <p role="alert" className="text-error wrap-anywhere">
              {t('gitView.integrate.failed')}: {failure}
            </p>
          )}
          {!plan && failure === null && targetBranch && <Spinner />}
          {plan && commits.length === 0 && (
            <p className="text-muted-foreground">{t('gitView.integrate.noCommitsToMove', { branch: targetBranch })}</p>
          )}
          {commits.length > 0 && (
            <ol className="max-h-60 overflow-y-auto rounded-md border px-2.5 py-1.5">
              {commits
                .slice(-mostShownCommits)
                .toReversed()
                .map(({ hash, subject }) => (
                  <li key={hash} className="flex gap-2 py-0.5">
                    <span className="font-mono text-meta leading-5 text-muted-foreground">{hash.slice(0, 8)}</span>
                    <span dir="auto" className="truncate" title={subject}>
                      {subject}
                    </span>
                  </li>
                ))}
              {commits.length > mostShownCommits && (
                <li>{t('gitView.integrate.moreCommits', { count: commits.length - mostShownCommits })}</li>
              )}
            </ol>
          )}
          {changedFiles > 0 && <p className="text-warning">{t('gitView.pr.uncommitted', { count: changedFiles })}</p>}
          <DialogFooter>
            <Button size="sm" variant="outline" onClick={onDone}>
              {t('gitView.common.cancel')}
            </Button>
            <Button size="sm" disabled={commits.length === 0 || isBusy} onClick={() => void move()}>
              {isBusy && <Spinner />}
              {isBusy && t('gitView.integrate.moving')}
              {!isBusy && commits.length === 0 && t('gitView.integrate.moveNone')}
              {!isBusy &&
                commits.length > 0 &&
                t(byCount(commits.length, 'gitView.integrate.moveSingle', 'gitView.integrate.move'), { count: commits.length })}
            </Button>
          </DialogFooter>
        </>
      )}
    </>
  )
}

/**
 * What the view for a stopped pick gets from the plan and from its parent, whose `run` it uses for
 * all its work.
 */
type WaitingConflictProps = {
  directory: string
  /**
   * A new object after each read of the plan, which the effect for the files relies on.
   */
  waiting: WaitingPick
  /** Where the files change when all commits have moved. */
  targetDirectory: string | undefined
  isBusy: boolean
  run: Run
  onDone: () => void
}

/**
 * Lets the user settle the files of a stopped pick one by one, give them to an agent, go on or
 * abort. The list comes from `waiting` and isn't changed here: a settled file disappears once
 * `run` has had the plan read again. Continuing is also possible with files in the list, because
 * they may have been resolved elsewhere since.
 */
function WaitingConflict({ directory, waiting, targetDirectory, isBusy, run, onDone }: WaitingConflictProps) {
  const { t } = useI18n()
  const { directory: pickDirectory, sourceBranch, targetBranch, currentCommit, unmergedFiles } = waiting
  const hasConflicts = unmergedFiles.length > 0
  const hasSession = useSessionUiStore((state) => state.currentSessionId !== null)
  // Building the handoff may fail, so the dialog closes only after the chat has it. With no result
  // returned, `run` adds no toast of success.
  const handOver = (hand: (handoff: Handoff) => void) =>
    run(async () => {
      hand(await buildPickHandoff(directory, waiting))
      onDone()
      showChat()
    }, 'gitView.conflict.errorLoadingDetails')
  // Empty until git has answered. The rows are drawn from the paths alone and get their menu when
  // their entry is here.
  const [files, setFiles] = useState<readonly ChangedFile[]>([])
  // Read again with each new `waiting`, as settling one file changes the status. A failure is
  // passed over: the list stays usable with what was known before.
  useEffect(() => {
    let isCurrent = true
    getGitStatus(pickDirectory).then(
      (status) => isCurrent && setFiles(status.files),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [pickDirectory, waiting])
  // The pick is applied on top of the target, so that is the current side. Moving from "feature"
  // to "main" offers "main" as current and "feature" as incoming.
  const sides = { current: targetBranch, incoming: sourceBranch }
  const list = useRef<HTMLUListElement>(null)
  // Takes the focus when the last conflict is gone and no row is left.
  const continueButton = useRef<HTMLButtonElement>(null)
  /** Where it stands in the list. */
  const settled = useRef<number | null>(null)
  // Waits for the list to be read again after a row was settled. Focus is moved only if it fell
  // back to the page or the dialog; if the user has put it elsewhere meanwhile, it stays there.
  useLayoutEffect(() => {
    // The row of a settled entry took the focus along. The keyboard goes on at the next one: at once, or the dialog takes it for good.
    if (settled.current === null || !document.activeElement?.matches('body, [role="dialog"]')) return
    const boxes = [...(list.current?.querySelectorAll<HTMLElement>('[role="checkbox"]') ?? [])]
    // Of three rows the middle one, 1, is settled: the former third now stands at 1 and gets the
    // focus. If the last, 2, was settled, nothing stands there and the new last row is taken.
    const next = boxes[settled.current] ?? boxes.at(-1) ?? continueButton.current
    next?.focus()
    // Cleared, so that a later read of the list doesn't move the focus again.
    settled.current = null
  }, [unmergedFiles])
  // The position has to be noted before the work, because afterwards the path is no longer in the
  // list.
  const settle = (path: string, work: () => Promise<void>) => {
    settled.current = unmergedFiles.indexOf(path)
    return run(work, 'gitView.side.failed')
  }
  // Shared by the checkbox and the menu entry that keeps the file as it is. They differ only in
  // askForSide: the first opens the row's menu, the second resolves without a further question.
  const markAsResolved = (path: string, askForSide: () => void | Promise<void>) =>
    settle(path, async () => {
      // Whoever is quick has not waited for the files above.
      const status = await getGitStatus(pickDirectory)
      // If git no longer lists the file, the bare path is enough to go on with.
      await markResolved(pickDirectory, status.files.find((file) => file.path === path) ?? { path }, askForSide)
      // Waited for within the work, so that the plan read after it doesn't come before the index
      // has changed.
      await settleIndexMoves(pickDirectory)
    })
  // The path is relative to the folder of the pick, so it is resolved against that one, while the
  // file is opened in the context of the worktree.
  const open = (path: string) => {
    onDone()
    // With a line it opens to be written in, whatever kind of file it is.
    useUIStore.getState().openContextFileAtLine(directory, resolvePath(pickDirectory, path), 1)
  }
  // Conflicts that remain or come with the next commit return as `waiting` and keep this view
  // open; once all have moved, `run` closes the dialog.
  const goOn = () =>
    run(async () => {
      // Continuing changes the folder of the pick and, at the end, that of the target. A no for
      // either stops before anything is done; a target without a folder is skipped.
      for (const place of [pickDirectory, targetDirectory]) if (place && !(await askBesideSessions(place))) return
      // What was in conflict when it was last looked at may be resolved by now.
      await leavePickFolder(pickDirectory, directory)
      return continueIntegration(directory, pickDirectory)
    }, 'gitView.operation.continueFailed')
  // Has no result to return, so the dialog stays open, and the next plan brings back the list of
  // commits if no pick waits any more.
  const abort = () =>
    run(async () => {
      const isMeant = await askBesideSessions(pickDirectory, {
        title: t('gitView.integrate.abortTitle'),
        message: t('gitView.integrate.abortMessage', { branch: targetBranch }),
        action: t('gitView.operation.abort'),
        destructive: true,
      })
      if (!isMeant) return
      // As in goOn, this is awaited before the pick itself is touched; if it fails, the abort
      // isn't tried.
      await leavePickFolder(pickDirectory, directory)
      await abortIntegration(directory, pickDirectory)
    }, 'gitView.operation.abortFailed')
  return (
    <>
      <section className="grid gap-2 rounded-md border border-warning-border bg-warning-background p-3">
        <h3 className="font-medium text-warning">
          {t(hasConflicts ? 'gitView.integrate.conflict' : 'gitView.operation.readyToContinueHint')}
        </h3>
        {hasConflicts && <p>{t('gitView.operation.resolveConflictsHint')}</p>}
        <p>{t('gitView.integrate.readyDescription', { branch: targetBranch })}</p>
        {currentCommit && (
          <p className="text-meta">
            {t('gitView.integrate.currentCommit')} <span className="font-mono">{currentCommit.slice(0, 8)}</span>
          </p>
        )}
        {hasConflicts && (
          <ul ref={list} className="max-h-40 overflow-y-auto font-mono text-meta">
            {unmergedFiles.slice(0, 200).map((path) => (
              <ConflictedFile
                key={path}
                path={path}
                file={files.find((file) => file.path === path)}
                sides={sides}
                isBusy={isBusy}
                onOpen={() => open(path)}
                onResolved={(askForSide) => void markAsResolved(path, askForSide)}
                onKept={() => void markAsResolved(path, () => resolveAsItIs(pickDirectory, path))}
                onChoose={(side) => void settle(path, () => chooseSide(pickDirectory, { path }, side))}
              />
            ))}
          </ul>
        )}
      </section>
      <DialogFooter className="sm:flex-wrap">
        <Button size="sm" variant="ghost" className="sm:me-auto" disabled={isBusy} onClick={() => void abort()}>
          {t('gitView.operation.abort')}
        </Button>
        <Button ref={continueButton} size="sm" variant={hasConflicts ? 'outline' : 'default'} disabled={isBusy} onClick={() => void goOn()}>
          {isBusy && <Spinner />}
          {t('gitView.operation.continue')}
        </Button>
        {hasConflicts && hasSession && (
          <Button size="sm" variant="outline" disabled={isBusy} onClick={() => void handOver(aimAtCurrentSession())}>
            {t('gitView.conflict.resolveCurrentSession')}
          </Button>
        )}
        {hasConflicts && (
          <ConfirmingButton
            question={pickDirectory}
            disabled={isBusy}
            onClick={() => void handOver((handoff) => handToNewSession(pickDirectory, handoff, findProjectForPath(directory)?.id))}
          >
            {t('gitView.integrate.newSession')}
          </ConfirmingButton>
        )}
      </DialogFooter>
    </>
  )
}

/**
 * One row gets its path from the plan and its entry from git's status, which arrive at different
 * times.
 */
type ConflictedFileProps = {
  path: string
  /** What git says of it, once it has. */
  file: ChangedFile | undefined
  /**
   * Branch names for the menu, keyed by side.
   */
  sides: Record<ConflictSide, string>
  isBusy: boolean
  onOpen: () => void
  /**
   * The callback is for a file that can't just be marked: it opens the row's menu for a choice.
   */
  onResolved: (askForSide: () => void) => void
  /** Also where no marks can be looked for in it. */
  onKept: () => void
  onChoose: (side: ConflictSide) => void
}

/**
 * A conflicted file with three ways on: tick it as resolved, open it, or choose in the menu. It
 * doesn't remove itself; the parent does so with the next list.
 */
function ConflictedFile({ path, file, sides, isBusy, onOpen, onResolved, onKept, onChoose }: ConflictedFileProps) {
  const { t } = useI18n()
  // Held here and not in the menu, because the checkbox and the name can open it too.
  const [isAsked, setAsked] = useState(false)
  // A nested entry gets the choice of sides instead of the editor. Before git's entry is known,
  // the name opens the file.
  const open = file?.nested ? () => setAsked(true) : onOpen
  // The checkbox is never drawn as ticked: a resolved file leaves the list. For an empty file the
  // menu has no entry to keep it as it is, only the sides.
  return (
    <li className="flex items-center gap-2">
      <Checkbox
        checked={false}
        disabled={isBusy}
        ariaLabel={t('gitView.changes.solvedAria', { path })}
        onChange={() => onResolved(() => setAsked(true))}
      />
      <button type="button" className="min-w-0 grow truncate py-1 text-start hover:underline" title={path} onClick={open}>
        <bdi>{revealHiddenCharacters(path)}</bdi>
      </button>
      {file && (
        <DropdownMenu open={isAsked} onOpenChange={setAsked}>
          <DropdownMenuTrigger asChild>
            <IconButton icon="more-2" label={t('gitView.side.choose', { path })} hasTooltip={false} disabled={isBusy} className="size-6" />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {!file.isEmpty && (
              <DropdownMenuItem onSelect={onKept}>
                <Icon name="check" />
                {t('gitView.changes.solvedAria', { path: changedFileBasename(path) })}
              </DropdownMenuItem>
            )}
            <SideItems {...{ file, onChoose }} names={sides} />
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </li>
  )
}
