/*
 * Asks what to do with the changes that keep git from switching branches, and switches once they
 * are committed or reverted. The entry in the branch switch store is what keeps the dialog's work
 * valid: closing removes it, and each longer step checks afterwards that it is still there.
 * Buttons and the Enter key start their work through one runner, which marks what is running,
 * shows failures and, if the work returns true, closes the dialog and tries the switch again.
 * Generating a message returns nothing, so it leaves the dialog open.
 */
import { useRef, useState } from 'react'
import type { ChangedFile, GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { askBeforeLoss } from '../../ui/dialogs/ask-before-loss'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { createGitCommit, getChangesState, revertGitChanges } from '../api/changes-api'
import { describeLoss, readChangedFiles } from '../changes/change-files'
import { CommitFailure } from '../changes/commit-failure'
import { describeCommitFailure, findMadeCommit, mayBeMade } from '../changes/commit-staged'
import { generateCommitMessage } from '../changes/generate-message'
import { stopGitChange } from '../changes/stop-change'
import { offerReplacedMessage } from '../changes/write-message'
import { cancelShownTransfer } from '../network/run-transfer'
import { placeOf } from '../network/transfer-texts'
import { useGitStore } from '../state/git-store'
import { pushBranch } from '../sync/run-sync'
import { useSyncPlan } from '../sync/use-sync-plan'
import { changeBranchSwitch, nameTarget, useBranchSwitchStore, type BranchSwitch } from './branch-switch-store'
import { switchBranch } from './switch-branch'

const mostShownFiles = 100

/** The way to another branch when git refuses it because of changes: commit them, or take them back. */
export function DirtyBranchSwitchDialog({ directory, blocked }: { directory: string; blocked: BranchSwitch }) {
  const status = useGitStore((state) => state.directories.get(directory)?.status)
  return status ? <ChangesInTheWay {...{ directory, blocked, status }} /> : null
}

function ChangesInTheWay({ directory, blocked, status }: { directory: string; blocked: BranchSwitch; status: GitStatus }) {
  const { t } = useI18n()
  const plan = useSyncPlan(directory, status)
  // Undefined while there is no plan, or when the plan has a problem. The checkbox is hidden then,
  // and a commit goes on to the switch without a push.
  const pushTarget = plan?.problem ? undefined : plan?.targets?.to
  // Whether a push is wanted, as the checkbox says, not whether one has happened.
  const [isPushed, setPushed] = useState(false)
  const [message, setMessage] = useState('')
  // The same text as the state, but readable after an await. When a commit has to generate its
  // message first, the state in that closure is still empty, while this already holds the new
  // subject.
  const typed = useRef('')
  const [running, setRunning] = useState<'generate' | 'commit' | 'push' | 'revert' | null>(null)
  const [failure, setFailure] = useState<ReturnType<typeof describeCommitFailure> | null>(null)
  const files = status.files.filter(isOwnFile)
  // Nothing matches when git named no files, and the dialog then uses its general description.
  const isInTheWay = ({ path }: ChangedFile) => blocked.inTheWay?.includes(path)
  // All other files come along to the other branch.
  const inTheWay = files.filter(isInTheWay)
  const close = () => changeBranchSwitch(directory, null)
  /** Whoever has closed it while a model was writing wants nothing of this any more. */
  const isOpen = () => useBranchSwitchStore.getState().switches.get(directory) === blocked
  // All changes of the text have to go through here, or the ref and the field drift apart.
  const type = (text: string) => {
    typed.current = text
    setMessage(text)
  }
  const run = async (action: typeof running, work: () => Promise<boolean | void>) => {
    setRunning(action)
    setFailure(null)
    try {
      // True means that the way is free. False or nothing ends the run with the branch as it was.
      if ((await work()) && isOpen()) {
        close()
        await switchBranch(directory, blocked.target, blocked)
      }
    } catch (error) {
      setFailure(describeCommitFailure(error))
    }
    setRunning(null)
  }
  /** Somebody who went on typing meanwhile keeps their text. */
  const generate = async () => {
    const before = typed.current
    const { subject } = await generateCommitMessage(directory, files, false)
    // Also drops the draft when the dialog was closed, which is possible while generating.
    if (typed.current !== before || !isOpen()) return
    type(subject)
    offerReplacedMessage(before, () => type(before))
  }
  const makeCommit = async () => {
    if (!typed.current.trim()) {
      // Counts as generating for this while, so the dialog can be closed; from the commit on it
      // can only be stopped.
      setRunning('generate')
      await generate()
      if (!isOpen()) return undefined
      setRunning('commit')
    }
    // Keeps the commit the branch stood on before, so that a commit made after it can be found if
    // the answer gets lost.
    const sent = { message: typed.current.trim(), after: status.commit }
    const paths = files.map(({ path }) => path)
    const { commit } = await createGitCommit(directory, {
      message: sent.message,
      files: paths,
      stage: true,
      current: status.current,
    }).catch(async (error: unknown) => {
      // An error doesn't always mean that there is no commit. If one is found it counts as a
      // success; trying again blindly could commit twice or fail for lack of changes.
      const made = mayBeMade(error) && (await findMadeCommit(directory, sent))
      if (!made) throw error
      return { commit: made }
    })
    return commit
  }
  const commit = async () => {
    // Another window may have committed the files, or this one before its connection broke.
    const made = files.length > 0 ? await makeCommit() : undefined
    // Also covers a dialog closed during generation, where no commit was made.
    if (!isOpen()) return false
    // Says that the commit stays local, but only if there was somewhere to push it.
    if (made && pushTarget && !isPushed) toast.info(t('gitView.dirtySwitch.committedNotPushed', { branch: status.current }))
    if (!isPushed || !pushTarget) return true
    setRunning('push')
    // Without a new commit the push still runs, with nothing handed over as the commit made.
    if (await pushBranch(directory, pushTarget, made, status)) return true
    // The git panel tells why. The way out begins on this branch.
    close()
    return false
  }
  const revert = () => {
    // Shared by the callbacks below: describing the loss fills it, and reading the state and
    // reverting use it. They have to work on the very files that the user was told about.
    let paths: string[] = []
    const describe = async (hasChanged: boolean) => {
      // Read afresh when something has changed since, as the status of this render would be out of
      // date.
      const changed = hasChanged ? (await readChangedFiles(directory)).filter(isOwnFile) : files
      // New files are rarely in the way, and gone for good. If they are, git refuses once more, and they alone are left to ask about.
      const known = changed.filter(({ index, working_dir }) => index !== '?' && index !== 'A' && working_dir !== 'A')
      // The first group with files wins: those in the way, then those git already knows, then all.
      // With none named, one edited file and one new, only the edited one is reverted. If git
      // refuses again, the new one is all that is left and is asked about.
      const reverted = [changed.filter(isInTheWay), known, changed].find(({ length }) => length > 0)
      // Nothing is left to revert, so there is no loss to describe.
      if (!reverted) return null
      paths = reverted.map(({ path }) => path)
      return {
        title: t('gitView.dirtySwitch.revertAndSwitch'),
        message: describeLoss(reverted, 'all'),
        action: t('gitView.dirtySwitch.revertAndSwitch'),
        destructive: true,
      }
    }
    return askBeforeLoss({
      describe,
      readState: () => getChangesState(directory, paths),
      act: (state) => revertGitChanges(directory, { paths, scope: 'all', state }),
    })
  }
  const isBusy = running !== null
  // Leaving while a message is being written is harmless, since its result is dropped. During a
  // commit, push or revert the cancel button turns into stop, and the dialog ignores other ways of
  // closing it.
  const canClose = !isBusy || running === 'generate'
  // A push runs as a transfer and has its own way to be cancelled.
  const stop = () => void (running === 'push' ? cancelShownTransfer(directory) : stopGitChange(directory))
  return (
    <Dialog open onOpenChange={(open) => !open && canClose && close()}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{t('gitView.dirtySwitch.title')}</DialogTitle>
          <DialogDescription>
            {t(
              inTheWay.length > 0 && inTheWay.length < files.length
                ? 'gitView.dirtySwitch.descriptionSome'
                : 'gitView.dirtySwitch.description',
              {
                branch: nameTarget(blocked),
                current: status.current,
              },
            )}
          </DialogDescription>
        </DialogHeader>
        <FileList files={[...inTheWay, ...files.filter((file) => !inTheWay.includes(file))]} inTheWay={inTheWay} />
        {failure && <CommitFailure directory={directory} failure={failure} onDismiss={() => setFailure(null)} />}
        <div className="flex gap-2">
          <Input
            value={message}
            // Disabled it would lose the focus, and whoever is refused goes on there.
            readOnly={isBusy}
            placeholder={t('gitView.commit.messagePlaceholder')}
            aria-label={t('gitView.commit.messageAria')}
            onChange={(event) => type(event.target.value)}
            onKeyDown={(event) => event.key === 'Enter' && !isBusy && !isImeComposing(event) && void run('commit', commit)}
          />
          {running === 'generate' ? (
            <Spinner className="m-2 shrink-0" />
          ) : (
            <IconButton
              icon="sparkling"
              label={t('gitView.commit.generate')}
              disabled={isBusy}
              onClick={() => void run('generate', generate)}
            />
          )}
        </div>
        {pushTarget && (
          <label className="flex items-center gap-2">
            <Checkbox checked={isPushed} disabled={isBusy} onChange={setPushed} />
            {t('gitView.dirtySwitch.pushAfterCommit', { to: placeOf(pushTarget) })}
          </label>
        )}
        <DialogFooter className="sm:flex-wrap">
          <Button size="sm" variant="outline" onClick={canClose ? close : stop}>
            {t(canClose ? 'gitView.common.cancel' : 'gitView.commit.stop')}
          </Button>
          <Button size="sm" variant="destructive" disabled={isBusy} onClick={() => void run('revert', revert)}>
            {running === 'revert' && <Spinner />}
            {t('gitView.dirtySwitch.revertAndSwitch')}
          </Button>
          <Button size="sm" disabled={isBusy} onClick={() => void run('commit', commit)}>
            {(running === 'commit' || running === 'push') && <Spinner />}
            {t('gitView.dirtySwitch.commitAndSwitch')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** A repository inside this one has its own commits. */
const isOwnFile = ({ nested }: ChangedFile) => nested !== 'repository'

/** All of them are committed, also those that git didn't know yet. */
function FileList({ files, inTheWay }: Record<'files' | 'inTheWay', readonly ChangedFile[]>) {
  // Expects the files in the way to come first, in both lists: with two of them, positions 0 and 1
  // get the mark. Of 130 files, 100 are listed and the last line counts the other 30.
  const { t } = useI18n()
  return (
    <ul className="max-h-40 overflow-y-auto rounded-md border px-2.5 py-1.5 text-meta">
      {files.slice(0, mostShownFiles).map((file, position) => (
        <li key={file.path} className="flex gap-2">
          <bdi className="min-w-0 flex-1 truncate font-mono" title={file.path}>
            {revealHiddenCharacters(file.path)}
          </bdi>
          {position < inTheWay.length && <span className="text-muted-foreground">{t('gitView.dirtySwitch.inTheWay')}</span>}
          {file.index === '?' && <span className="text-warning">{t('gitView.dirtySwitch.newFile')}</span>}
        </li>
      ))}
      {files.length > mostShownFiles && <li>{t('gitView.dirtySwitch.moreFiles', { count: files.length - mostShownFiles })}</li>}
    </ul>
  )
}
