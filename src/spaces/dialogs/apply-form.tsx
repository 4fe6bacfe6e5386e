/*
 * Shows what a space would bring into its project and sends it there, as a new branch or as
 * changes in the project's files. One reading fetches the preview, the local branch names and the
 * notice about commands. Branch name, way and removal are derived from it on each render, until
 * the user's own choice takes over. Submitting sends back the `state` of the preview on screen,
 * holds the dialog open until the outcome is known, and tells it in one toast. After its waits it
 * asks whether the runtime is still the current one, and otherwise leaves everything as it is.
 */
import { type FormEvent, useCallback, useEffect, useRef, useState } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { recognizeServerText } from '../../contract/server-texts'
import { applyOutcome, applyPreview, type ApplyRequest, type SpaceEntry, type SpacePaths } from '../../contract/spaces'
import { getGitBranches } from '../../git/api/branches-api'
import { commitByName } from '../../git/api/change-repository'
import { askBesideSessions } from '../../git/ask-beside-sessions'
import { UnsavedFilesNotice } from '../../git/changes/unsaved-files-notice'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { formatFileSize } from '../../i18n/file-size'
import { writeServerTextNow } from '../../i18n/write-server-text'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { revealInName } from '../../lib/hidden-characters'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { reloadSessions } from '../../sessions/lists/load-sessions'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { TryAgainButton } from '../../ui/load-failure'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { MissingFolder } from '../page/missing-folder'
import { allowedSpaceActions } from '../state/allowed-actions'
import { takeBackChanges } from '../state/interrupted-writing'
import { describeCommands, noteArchivedChats } from '../state/remove-space'
import { closeSpaceDialog, holdSpaceDialog, refreshSpaces } from '../state/spaces-store'
import { formatJournalTime } from './blocked-connections'
import { freeBranchSlug } from './branch-slug'
import { Choice } from './choice'
import { StartButton } from './start-button'
import { useFileDraftsStore } from '../../kit/files/drafts-store'
import { listUnsavedFiles } from '../../kit/files/file-drafts'
import { useRead } from '../../kit/use-read'

/** Brings what was done in a space into its project. */
export function ApplyForm({ space }: { space: SpaceEntry }) {
  const { id, name, projectFolder, state } = space
  const { t } = useI18n()
  const address = `/api/spaces/${id}/apply`
  const project = projectFolder.path
  // Its identity changes only with the space or the project folder, so that an ordinary render
  // doesn't hand `useRead` a new function.
  const read = useCallback(
    async (signal: AbortSignal) => {
      // Without this list a name that is taken is refused later.
      const listing: readonly string[] | Promise<readonly string[]> =
        project === null
          ? []
          : getGitBranches(project, { remote: 'local' }).then(
              ({ all }) => all,
              () => [],
            )
      // The three run side by side. The branch listing can't fail the reading, since its rejection
      // becomes an empty list. If the preview or the commands are rejected, the whole reading
      // fails and nothing of it is shown.
      const [preview, branches, commands] = await Promise.all([
        callServer(address, applyPreview, { signal }),
        listing,
        describeCommands(id),
      ])
      return { preview, branches, commands }
    },
    [address, id, project],
  )
  const { value, failure, isReading, again } = useRead(read)
  const preview = value?.preview ?? null
  const commands = value?.commands ?? null
  // Tells a start from a space that was running all along. It begins as false, so a space that
  // runs at mount isn't read a second time. Going from another state to 'running' reads again. The
  // effect has to look at the old value before it writes the new one.
  const wasStopped = useRef(false)
  useEffect(() => {
    if (state === 'running' && wasStopped.current) again()
    wasStopped.current = state !== 'running'
  }, [state, again])
  // What is still in an editor would stay behind, and go with the space.
  const unsavedCount = useFileDraftsStore(() => listUnsavedFiles(space.directory).length)
  // The count the effect saw last. Only a fall reads again, as from 2 to 1: a draft that is gone
  // may have been saved, and then the files the preview was made from have changed. A rise from 1
  // to 2 leaves them as they were.
  const formerCount = useRef(unsavedCount)
  useEffect(() => {
    if (unsavedCount < formerCount.current) again()
    formerCount.current = unsavedCount
  }, [unsavedCount, again])
  const [as, setAs] = useState<ApplyRequest['as']>('branch')
  // Null means that nobody has typed yet, and the name is then derived: "fix login" gives
  // "fix-login", or "fix-login-2" if the list has "fix-login" already. An emptied field is '' and
  // not null, so it stays empty and no suggestion jumps back in.
  const [writtenBranch, setBranch] = useState<string | null>(null)
  const branch = writtenBranch ?? freeBranchSlug(name, value?.branches ?? [])
  // Null until the box is touched. After that the user's answer stands, even if a later reading
  // changes `mayGo`.
  const [chosenRemoval, setRemoval] = useState<boolean | null>(null)
  const [isBusy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  // While there is no preview both this and `hasNothingNew` are false, so the form doesn't take a
  // missing answer for a closed route or for zero new paths.
  const isClosed = preview?.changesRoute === 'closed'
  const hasNothingNew = preview?.newPaths === 0
  const newPaths = preview?.newPaths ?? 0
  // Overrides the choice without erasing it. If 'changes' was chosen and a reading then finds
  // nothing new, the form falls back to 'branch'. Once there are new paths again, 'changes' counts
  // again.
  const way = isClosed || hasNothingNew ? 'branch' : as
  // Entries of the status store are matched by their directory alone: one that lies in this space
  // is enough, whatever its status says.
  const isWorking = useSessionStatusStore(({ statusById }) =>
    [...statusById.values()].some(({ directory }) => spaceIdOfDirectory(directory) === id),
  )
  // A branch holds everything. What was written into files can only be taken back while there is the space.
  const mayGo =
    !isWorking &&
    commands === null &&
    unsavedCount === 0 &&
    way === 'branch' &&
    preview?.nestedRepositories.count === 0 &&
    preview.otherWork.count === 0 &&
    preview.unmerged.count === 0
  // An untouched box follows `mayGo`. That is false before the preview arrives, because undefined
  // is not 0, and this first comparison also shields the two after it from a null preview. With
  // way 'changes' the box begins unticked, too, but the user may still tick it.
  const removeAfterwards = chosenRemoval ?? mayGo
  // Nothing can be sent during a reading, since the preview on screen, and its `state` with it, is
  // about to be replaced. A name of blanks alone counts as empty, and it matters only for a
  // branch. As `preview` can't be null here, `submit` may read from it after this one check.
  const canConfirm = preview !== null && preview.changedPaths > 0 && !isBusy && !isReading && (way === 'changes' || branch.trim() !== '')

  /** An agent that works in the project would lose its ground. */
  const isAgreed = () => askBesideSessions(project ?? '')

  // For a request whose answer never came. If the reading had only "main" and the project now has
  // "main" and "fix-login", the wanted "fix-login" was made since. Had it been in the list before,
  // its presence would prove nothing, so the result is false. The same goes for a failed listing
  // or a project without a folder.
  const hasNewBranch = async (wanted: string) => {
    const now = project === null ? null : await getGitBranches(project, { remote: 'local' }).catch(() => null)
    return now !== null && now.all.includes(wanted) && !value?.branches.includes(wanted)
  }

  const submit = async (event: FormEvent) => {
    event.preventDefault()
    if (!canConfirm) return
    // Taken before the first wait. An answer that belongs to a former runtime must not touch the
    // dialog or raise a toast in the new one.
    const runtime = captureRuntime()
    setBusy(true)
    setError(null)
    // Whoever left now would not hear what has become of their files.
    holdSpaceDialog(true)
    // Only 'changes' has to ask, as it writes into the files that other sessions in the project
    // may be working with. For a branch the question is skipped.
    const isAllowed = way === 'branch' || (await isAgreed())
    if (!runtime.isCurrent()) return
    // Whoever declines gets the form back as it was: the hold and the busy state have both been
    // set by now, so both must be undone.
    if (!isAllowed) {
      holdSpaceDialog(false)
      return setBusy(false)
    }
    // Ties the request to the preview the user has looked at.
    const shared = { removeAfterwards, state: preview.state }
    // The field keeps blanks as typed, so they are cut off here. `hasNewBranch` is later asked for
    // the same trimmed name. A request for 'changes' carries no branch at all.
    const body: ApplyRequest = way === 'branch' ? { as: 'branch', branch: branch.trim(), ...shared } : { as: 'changes', ...shared }
    try {
      // The call is handed over as a function, so it is `commitByName` that starts it.
      const outcome = await commitByName(project ?? '', () => callServer(address, applyOutcome, { method: 'POST', body }))
      if (!runtime.isCurrent()) return
      holdSpaceDialog(false)
      const {
        applied: { status, branch: made, appliedPaths: count = 0 },
        removal,
      } = outcome
      // Without a removal this compares undefined with 0 and is false. Only a removal with an
      // empty list of failures counts, and that is why the next line may take `removal` for
      // granted.
      const isRemoved = removal?.failures.length === 0
      const archived = isRemoved ? noteArchivedChats(name, removal!.chats) : null
      // Decides the tone as well as the text: one entry is enough to turn the toast into a
      // warning, even though the work itself has arrived.
      const problems = [
        ...(outcome.kept ? [t('spaces.apply.stays')] : []),
        ...(removal?.failures ?? []).map(({ message }) => writeServerTextNow(recognizeServerText(message))),
      ]
      // Something was applied and no branch was made, so it went into the files of the project.
      const isInFiles = status !== 'nothing_to_apply' && !made
      // Taking back needs the space, so it is not offered once that is removed. It never competes
      // with the action for archived chats in the toast: this one exists only if the space is
      // still there, the other only if it is gone.
      const undo = isInFiles && !isRemoved ? { label: t('spaces.apply.undo'), onClick: () => void takeBack() } : undefined
      const done = made
        ? t('spaces.apply.done.branch', { branch: made })
        : t(byCount(count, 'spaces.apply.done.single', 'spaces.apply.done.plural'), { count })
      const say = problems.length > 0 ? toast.warning : toast.success
      // All in one notice: of several the last hides the others, and nobody would read where the work is. If there is nothing new,
      // another window was quicker.
      say(status === 'nothing_to_apply' ? t('spaces.apply.nothingNew') : done, {
        description: [...problems, ...(archived ? [archived.text] : [])].join('\n'),
        action: undo ?? archived?.action,
        duration: 10_000,
      })
      // The toast already tells the outcome, so the dialog needn't wait for the list of spaces.
      // The sessions are loaded again only if the space went, as its chats were then affected,
      // too.
      closeSpaceDialog()
      void refreshSpaces()
      if (isRemoved) reloadSessions()
    } catch (refusal) {
      if (!runtime.isCurrent()) return
      // Only the answer may be lost, and the space be gone already.
      const isDone = way === 'branch' && !(refusal instanceof ServerCallError) && (await hasNewBranch(branch.trim()))
      // The look at the branches was one more wait, so the runtime may have changed since the
      // check above. A `ServerCallError` skips that look: there the server did answer, and it
      // refused.
      if (!runtime.isCurrent()) return
      holdSpaceDialog(false)
      void refreshSpaces()
      // The outcome itself is lost here, so the toast can name the branch but no removal, problems
      // or archived chats. As the space may be gone, the sessions are loaded again in any case.
      if (isDone) {
        toast.success(t('spaces.apply.done.branch', { branch: branch.trim() }))
        closeSpaceDialog()
        reloadSessions()
        return
      }
      // The form stays open with what was entered. Reading again gives the next attempt a fresh
      // preview, unless the code of the refusal speaks of a branch, where another name is what
      // helps.
      setError(explainFailure(refusal))
      // What is shown may be outdated. The name of a branch has nothing to do with it.
      if (!(refusal instanceof ServerCallError && refusal.code?.includes('branch'))) again()
      // Comes last on the one path that keeps the form after a failure.
      setBusy(false)
    }
  }
  // Clears the refusal of an earlier submit as well. It is hidden while a reading has failed and
  // would otherwise turn up again once the reading succeeds.
  const readAgain = () => {
    setError(null)
    again()
  }
  // Shared by the button in the form and the undo in the toast, which is clicked when the dialog
  // has been closed already. It writes into the project like 'changes' does and therefore asks
  // first. Reading again afterwards brings the numbers in the preview up to date.
  const takeBack = async () => {
    if (!(await isAgreed())) return
    setBusy(true)
    await takeBackChanges(id)
    setBusy(false)
    again()
  }

  return (
    <form noValidate className="flex min-w-0 flex-col gap-4" onSubmit={submit}>
      <DialogHeader>
        <DialogTitle>{t('spaces.apply.title', { name })}</DialogTitle>
      </DialogHeader>
      {!preview && !failure && (
        <p className="flex items-center gap-2 text-muted-foreground">
          <Spinner />
          {t('spaces.apply.loading')}
        </p>
      )}
      {failure && projectFolder.found === false && <MissingFolder space={space} />}
      {failure && (
        <p role="alert" className="flex items-center gap-3 text-error">
          <span className="min-w-0 grow">{failure}</span>
          {allowedSpaceActions(space).includes('start') ? <StartButton spaceId={id} /> : <TryAgainButton size="xs" onClick={readAgain} />}
        </p>
      )}
      <UnsavedFilesNotice directory={space.directory} />
      {preview && (
        <>
          <p>
            {preview.changedPaths === 0
              ? t('spaces.apply.none')
              : t(byCount(preview.changedPaths, 'spaces.apply.single', 'spaces.apply.plural'), {
                  count: preview.changedPaths,
                  size: formatFileSize(preview.changedBytes),
                })}
          </p>
          {preview.changedPaths > 0 && <p className="text-meta text-muted-foreground">{t('spaces.apply.look')}</p>}
          {preview.changedPaths > 0 && preview.hasCommits && <p className="text-meta text-muted-foreground">{t('spaces.apply.commits')}</p>}
          {preview.lastApplied && (
            <p className="flex items-center gap-2 text-muted-foreground">
              {t(preview.isInterrupted ? 'spaces.apply.interrupted' : 'spaces.apply.lastApplied', {
                time: formatJournalTime(preview.lastApplied),
              })}
              {!preview.isInterrupted &&
                newPaths > 0 &&
                ` ${t(byCount(newPaths, 'spaces.apply.newSingle', 'spaces.apply.newPlural'), { count: newPaths })}`}
              <Button type="button" variant="outline" size="xs" disabled={isBusy || isReading} onClick={() => void takeBack()}>
                {t('spaces.apply.undo')}
              </Button>
            </p>
          )}
          <PathList heading={t('spaces.apply.startedByItself')} paths={preview.startedByItself} />
          <PathList heading={t('spaces.apply.outerLinks')} paths={preview.outerLinks} />
          <PathList heading={t('spaces.apply.nested')} paths={preview.nestedRepositories} />
          <PathList heading={t('spaces.apply.otherWork')} paths={preview.otherWork} />
          <PathList heading={t('spaces.apply.unmerged')} paths={preview.unmerged} />
        </>
      )}
      {preview && preview.changedPaths > 0 && (
        <fieldset className="flex min-w-0 flex-col gap-3">
          <Choice
            group="way"
            label={t('spaces.apply.as.branch')}
            info={t('spaces.apply.as.branchInfo')}
            isChosen={way === 'branch'}
            onChoose={() => setAs('branch')}
          >
            <Input
              className="font-mono"
              aria-label={t('spaces.apply.branchLabel')}
              value={branch}
              onChange={(event) => {
                // From the first key on, the name no longer follows the suggestion. The last error
                // goes, since it may have been about the name before.
                setBranch(event.target.value)
                setError(null)
              }}
            />
          </Choice>
          <Choice
            group="way"
            label={t('spaces.apply.as.changes')}
            info={t(hasNothingNew ? 'spaces.apply.nothingNew' : 'spaces.apply.as.changesInfo')}
            isDisabled={isClosed || hasNothingNew}
            isChosen={way === 'changes'}
            onChoose={() => setAs('changes')}
          />
          <PathList heading={t('spaces.apply.changedMeanwhile')} paths={preview.changedMeanwhile} />
          <PathList heading={t('spaces.apply.filtered')} paths={preview.filtered} />
          {isWorking && <p className="text-warning">{t('spaces.apply.working')}</p>}
          {commands && <p className="text-warning">{commands}</p>}
          <label className="flex items-start gap-2 border-t pt-3">
            <Checkbox
              className="mt-0.5"
              ariaLabel={t('spaces.apply.remove')}
              checked={removeAfterwards}
              disabled={isBusy}
              onChange={setRemoval}
            />
            <span className="flex min-w-0 flex-col">
              {t('spaces.apply.remove')}
              <span className="text-meta text-muted-foreground">
                {t(way === 'branch' ? 'spaces.apply.removeInfo' : 'spaces.apply.removeInfoChanges')}
              </span>
            </span>
          </label>
        </fieldset>
      )}
      {error && !failure && (
        <p role="alert" className="text-error">
          {error}
        </p>
      )}
      <DialogFooter>
        <Button type="button" variant="outline" size="sm" disabled={isBusy} onClick={closeSpaceDialog}>
          {t('spaces.apply.cancel')}
        </Button>
        <Button type="submit" size="sm" disabled={!canConfirm}>
          {(isBusy || (preview && isReading)) && <Spinner />}
          {t('spaces.apply.confirm')}
        </Button>
      </DialogFooter>
    </form>
  )
}

/**
 * `count` is the full number, while `paths` may hold just a part of them: with a count of 12 and 5
 * paths, the last line speaks of 7 more. The paths serve as keys and must differ from each other.
 */
function PathList({ heading, paths: { count, paths } }: { heading: string; paths: SpacePaths }) {
  const { t } = useI18n()
  // Lets the form list every kind of path without asking first whether there are any.
  if (count === 0) return null
  return (
    <div className="flex flex-col gap-1 text-warning">
      <p>{heading}</p>
      <ul dir="ltr" className="max-h-32 overflow-y-auto text-start font-mono text-meta">
        {paths.map((path) => (
          <li key={path} className="truncate" title={revealInName(path)}>
            {revealInName(path)}
          </li>
        ))}
      </ul>
      {count > paths.length && <p>{t('spaces.apply.more', { count: count - paths.length })}</p>}
    </div>
  )
}
