/*
 * Lets the user describe a new worktree, has the server check it, and then hands the result on to
 * be made. NewWorktreeDialog fixes the project and the open state. WorktreeForm draws its fields
 * from useWorktreeForm, which holds what is entered, the problems found and the conversion to a
 * wish. On submit the check comes first, and only if it passes does the dialog close and the draft
 * worktree start. Each Field ties a label and a message to whatever control it is given.
 */
import { useEffect, useId, useState, type FormEvent, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { focusChatInput } from '../../sessions/chat-scope'
import { explainFailure } from '../../sessions/describe-failure'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { Input } from '../../ui/input'
import { keepKeysAhead } from '../../ui/keys-ahead'
import { TryAgainButton } from '../../ui/load-failure'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { BranchSelect } from '../branches/branch-select'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { startDraftWorktree } from './draft-worktree'
import { ItemField, useItemPickers } from './item-field'
import { useWorktreeForm } from './use-worktree-form'
import { setWishToMend } from './wish-to-mend'

/** Makes a worktree of the active project, and points the draft of a new session at it. */
export function NewWorktreeDialog() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isNewWorktreeDialogOpen)
  const setOpen = useUIStore((state) => state.setNewWorktreeDialogOpen)
  // The one that was active when the dialog opened: another window may choose another.
  const [project] = useState(() => useProjectsStore.getState().getActiveProject())
  const home = useDirectoryStore((state) => state.homeDirectory)
  // The form reads this wish once, for its initial state. Clearing it on unmount keeps the next
  // dialog from starting with the same values.
  useEffect(() => () => setWishToMend(null), [])
  return (
    <Dialog open={isOpen} onOpenChange={setOpen}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('session.newWorktree.title')}</DialogTitle>
          <DialogDescription>
            {project
              ? t('session.newWorktree.description', { project: projectName(project, home) })
              : t('session.newWorktree.error.noActiveProject')}
          </DialogDescription>
        </DialogHeader>
        {project && <WorktreeForm project={project} onDone={() => setOpen(false)} />}
      </DialogContent>
    </Dialog>
  )
}

/**
 * An item that is still to be chosen hides the branch and folder fields, and so does one that
 * brings its own branch, since nothing entered there would be used.
 */
function WorktreeForm({ project, onDone }: { project: ProjectRecord; onDone(): void }) {
  const { t } = useI18n()
  const directory = normalizePath(project.path)
  // Before anything is known of this directory there is no entry, so both values are undefined and
  // the branch lists start empty.
  const { branches, branchesError: failure } = useGitStore((state) => state.directories.get(directory)) ?? {}
  const retry = () => void fetchBranches(directory)
  // The `void` matters: React would take a returned promise for a cleanup function.
  useEffect(() => void fetchBranches(directory), [directory])
  const { form, change, branch, hasOwnBranch, folderAfterBranch, problemOf, check, toWish } = useWorktreeForm(project.path)
  const pickers = useItemPickers()
  // Set by the first attempt to submit, not by typing, so an untouched form doesn't complain about
  // empty fields.
  const [isTouched, setTouched] = useState(false)
  const [isChecking, setChecking] = useState(false)
  const [checkFailure, setCheckFailure] = useState<string | null>(null)
  const all = branches?.all ?? []
  const { item, source } = form
  const isItemMissing = source === 'item' && !item
  // For display only. form.baseBranch stays null until a branch is picked, and toWish then sends
  // no startRef. A detached checkout reports 'HEAD', which is shown as a phrase instead.
  const current = branches?.current === 'HEAD' ? t('session.newWorktree.currentCommit') : (branches?.current ?? '')
  // The typed name is normalized before use. Where the result differs by more than outer spaces,
  // the user sees what the branch will really be called.
  const renaming = branch && branch !== form.newBranch.trim() ? t('session.newWorktree.becomes', { name: branch }) : undefined
  const missing = isTouched && !branch && t('session.newWorktree.error.branchNameRequired')

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault()
    setTouched(true)
    // A pull request has an empty `branch` and passes through hasOwnBranch. isChecking must be
    // tested here because the button is only aria-disabled, so clicks and Enter still submit.
    if (isItemMissing || !(branch || hasOwnBranch) || isChecking) return
    setChecking(true)
    setCheckFailure(null)
    // Taken before the wait, so that a switch to another server during the check is noticed
    // afterwards.
    const runtime = captureRuntime()
    // Whoever writes on means the message.
    const letKeysGo = keepKeysAhead(() => {}, { isField: true })
    try {
      // Problems that are found go into the form's state and appear at their fields, while the
      // dialog stays open. A pull request passes without asking the server.
      const isFine = await check()
      // Read from the store after the wait, as the values of this render would be stale: whoever
      // closed the dialog meanwhile no longer wants the worktree.
      const { isNewWorktreeDialogOpen: isWanted, closeMainSurfaces, setSessionSwitcherOpen } = useUIStore.getState()
      if (!isFine || !isWanted || !runtime.isCurrent()) return
      onDone()
      closeMainSurfaces()
      setSessionSwitcherOpen(false)
      // Not awaited: the dialog is done by now, and a later rejection would not reach the catch
      // below.
      void startDraftWorktree(project, toWish())
      // form.item survives a change of source. Picking an item and then switching to "new" must
      // not link it, hence the test of the source.
      if (source === 'item') item?.link()
      if (!isFingerAtWork()) focusChatInput()
      letKeysGo(true)
    } catch (error) {
      // Only for a check that could not be carried out. It shows in the alert below, where a
      // failure to load the branches takes precedence.
      setCheckFailure(explainFailure(error))
    } finally {
      setChecking(false)
      // Reached on each way out, the early return included. After success it follows the call with
      // `true`, which therefore has to come first.
      letKeysGo()
    }
  }

  const baseLabel = t('session.newWorktree.baseBranch')
  return (
    <form className="flex min-w-0 flex-col gap-4" onSubmit={(event) => void submit(event)}>
      <SettingsSegmentedControl
        aria-label={t('session.newWorktree.source')}
        value={source}
        options={(['new', 'existing', ...(pickers.length > 0 ? ['item' as const] : [])] as const).map((value) => ({
          value,
          label: t(`session.newWorktree.source.${value}`),
        }))}
        onChange={(next) => change({ source: next })}
      />
      {source === 'item' && (
        <ItemField
          item={item}
          directory={directory}
          pickers={pickers}
          problem={isTouched && isItemMissing && t('session.newWorktree.error.itemRequired')}
          onPick={(picked) => change({ item: picked, newBranch: picked.wish.preferredName ?? '' })}
        />
      )}
      {isItemMissing || hasOwnBranch ? null : source !== 'existing' ? (
        <>
          <Field label={t('session.newWorktree.branchName')} problem={missing || problemOf('branch')} note={renaming}>
            {(field) => (
              <Input
                {...field}
                autoFocus={source === 'new'}
                dir="ltr"
                value={form.newBranch}
                onChange={(event) => change({ newBranch: event.target.value })}
              />
            )}
          </Field>
          <Field label={baseLabel}>
            {({ id }) => (
              <BranchSelect
                id={id}
                directory={directory}
                branches={all}
                value={form.baseBranch ?? current}
                onChange={(baseBranch) => change({ baseBranch })}
                label={baseLabel}
              />
            )}
          </Field>
        </>
      ) : (
        <Field label={t('session.newWorktree.branch')} problem={missing || problemOf('branch')}>
          {(field) => (
            <BranchSelect
              {...field}
              directory={directory}
              branches={all}
              value={form.existingBranch}
              onChange={(existingBranch) => change({ existingBranch })}
              label={t('session.newWorktree.branch')}
            />
          )}
        </Field>
      )}
      {!isItemMissing && !hasOwnBranch && (
        <Field label={t('session.newWorktree.folderName')} problem={problemOf('folder')}>
          {(field) => (
            <Input
              {...field}
              dir="ltr"
              value={form.folderName ?? folderAfterBranch}
              placeholder={folderAfterBranch}
              onChange={(event) => change({ folderName: event.target.value })}
            />
          )}
        </Field>
      )}
      {(failure ?? checkFailure) && (
        <div role="alert" className="flex items-center gap-2 text-error">
          <p className="min-w-0 flex-1 wrap-anywhere">{failure ?? checkFailure}</p>
          {failure && <TryAgainButton onClick={retry} />}
        </div>
      )}
      <DialogFooter>
        <Button size="sm" type="button" variant="outline" onClick={onDone}>
          {t('session.newWorktree.actions.cancel')}
        </Button>
        <Button size="sm" type="submit" aria-disabled={isChecking || undefined}>
          {t('session.newWorktree.actions.create')}
        </Button>
      </DialogFooter>
    </form>
  )
}

/**
 * 'aria-invalid' is true or absent, never false, so a valid control carries no such attribute.
 */
type FieldAttributes = { id: string; 'aria-invalid': true | undefined; 'aria-describedby': string | undefined }
type FieldProps = { label: string; problem?: string | false; note?: string; children(attributes: FieldAttributes): ReactNode }

/**
 * The control comes from a function, so that Field can own the ids while callers choose the input.
 * The base branch takes only `id`, having neither problem nor note.
 */
function Field({ label, problem, note, children }: FieldProps) {
  const id = useId()
  // A problem displaces the note. `||` is needed because callers pass false for no problem, which
  // `??` would let through.
  const text = problem || note
  return (
    <div className="flex min-w-0 flex-col gap-1.5">
      <label htmlFor={id} className="text-muted-foreground">
        {label}
      </label>
      {children({ id, 'aria-invalid': problem ? true : undefined, 'aria-describedby': text ? `${id}-text` : undefined })}
      <p
        id={`${id}-text`}
        role="status"
        className={`text-meta wrap-anywhere empty:hidden ${problem ? 'text-error' : 'text-muted-foreground'}`}
      >
        {text}
      </p>
    </div>
  )
}
