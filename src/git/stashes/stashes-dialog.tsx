/*
 * Lists the stashes of a folder in a dialog, and creates, applies, pops or drops them. Both kinds
 * of change go through one runner, which lets one action run at a time, reads the list again
 * afterwards and reports the outcome. The number of changed files comes from the git store and
 * decides whether a new stash is offered, while the stashes themselves are held in the component
 * and read from the server.
 */
import { useEffect, useState } from 'react'
import type { GitStash } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import type { TranslationKey } from '../../i18n/translate'
import { normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { explainFailure } from '../../sessions/describe-failure'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { findFirstHalf } from '../../ui/double-click'
import { fuzzyFilter } from '../../ui/fuzzy'
import { IconButton } from '../../ui/icon-button'
import type { IconName } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { Placeholder } from '../../ui/placeholder'
import { SearchInput } from '../../ui/search-input'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { askBesideSessions } from '../ask-beside-sessions'
import { useGitStore } from '../state/git-store'
import { changeStash, createStash, getStashes } from './stashes-api'

type StashesDialogProps = { directory: string; open: boolean; onOpenChange: (open: boolean) => void }

/** Puts the current changes away, and brings back what was put away. */
export function StashesDialog({ directory, open, onOpenChange }: StashesDialogProps) {
  // The path is normalised once here, so that the store lookup and the server calls below use the
  // same spelling.
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-h-[min(36rem,70dvh)] min-h-60 gap-3">
        <Stashes directory={normalizePath(directory)} />
      </DialogContent>
    </Dialog>
  )
}

/**
 * This is also the order of the buttons in each row. The action names end up in translation keys,
 * in the busy marker and in the server path, so they can't be renamed here alone.
 */
const actions: { action: 'apply' | 'pop' | 'drop'; icon: IconName }[] = [
  { action: 'pop', icon: 'inbox-unarchive' },
  { action: 'apply', icon: 'file-copy' },
  { action: 'drop', icon: 'delete-bin' },
]
/** Fewer are found by looking. */
const searchedFrom = 8

function Stashes({ directory }: { directory: string }) {
  const { t } = useI18n()
  const files = useGitStore((state) => state.directories.get(directory)?.status?.files)
  // Nested repositories are not counted. At 0, also while no status is known, the message field
  // and the stash button are not drawn.
  const count = files?.filter(({ nested }) => nested !== 'repository').length ?? 0
  // Null means that no list has arrived yet, which shows the busy placeholder. An empty array
  // shows the text for an empty list instead.
  const [stashes, setStashes] = useState<GitStash[] | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [message, setMessage] = useState('')
  const [query, setQuery] = useState('')
  /** The commit that something is done with; "new" for the one that is made. */
  const [busy, setBusy] = useState<string | null>(null)
  // A failed read ends up in the failure state instead of rejecting, so the runner can await this
  // even in its catch block. The former list stays on screen below the error.
  const load = () =>
    getStashes(directory).then(
      (next) => (setStashes(next), setFailure(null)),
      (error: unknown) => setFailure(explainFailure(error)),
    )
  useEffect(() => {
    void load()
    // eslint-disable-next-line react-hooks/exhaustive-deps -- only another folder has others
  }, [directory])

  // The work answers the text of the success toast, or null to end without one, as when a question
  // was declined. If it throws, the error picks the title of the failure toast.
  const run = async (what: string, work: () => Promise<string | null>, nameFailure: (error: unknown) => TranslationKey) => {
    // The row buttons are only marked as disabled and still take clicks, and Enter in the message
    // field gets here too. This check is what stops them.
    if (busy) return
    setBusy(what)
    try {
      const done = await work()
      // So that nobody reads "Stashed" above a list without it.
      await load()
      if (done) toast.success(done)
    } catch (error) {
      toast.failure(t(nameFailure(error)), error)
      // The list is read again after a failure too, since it may no longer match what the server
      // has.
      await load()
    }
    // Reached after success and failure alike, and only once the list has been read again. Until
    // then no other action can start from an outdated row.
    setBusy(null)
  }
  const create = () =>
    run(
      'new',
      async () => {
        // The question comes before anything is sent. If it is declined, the typed message stays
        // in its field.
        if (!(await askBesideSessions(directory))) return null
        const commit = await createStash(directory, message)
        // The message is cleared only when a stash was made. Without a commit there was nothing to
        // put away, so an info toast says so and the null below keeps the success toast from
        // following.
        if (commit) setMessage('')
        else toast.info(t('gitView.stashes.toast.noChanges'))
        return commit && t('gitView.stashes.toast.created')
      },
      () => 'gitView.stashes.toast.createFailed',
    )
  const change = (stash: GitStash, action: 'apply' | 'pop' | 'drop') =>
    run(
      `${action} ${stash.commit}`,
      async () => {
        // Dropping loses the stash, so it asks for a confirmation that names it. Apply and pop
        // write into the folder, so they ask the same question as creating a stash does.
        const isMeant =
          action === 'drop'
            ? await confirmQuestion.ask({
                title: t('gitView.stashes.confirm.drop'),
                message: t('gitView.stashes.confirm.dropMessage', { name: nameOf(stash) }),
                action: t('gitView.stashes.actions.drop'),
                destructive: true,
              })
            : await askBesideSessions(directory)
        if (!isMeant) return null
        // The stash is named by its commit and not by its place in the list, which shifts when
        // another stash is added or dropped.
        await changeStash(directory, action, stash.commit)
        return t(`gitView.stashes.toast.${action}Success`)
      },
      (error) => {
        const isHalf = error instanceof ServerCallError && error.code === 'stash-conflict'
        // A pop that fails with "stash-conflict" gets the text "popFailed", while a pop that fails
        // otherwise gets "notApplied". A drop puts nothing back into the folder, so each of its
        // failures gets "dropFailed".
        return action === 'drop' || isHalf ? `gitView.stashes.toast.${action}Failed` : 'gitView.stashes.toast.notApplied'
      },
    )

  // An empty message counts as none. The name is then made from the branch, or from a text for a
  // detached head if there is no branch either.
  const nameOf = ({ message: own, branch }: GitStash) => {
    return own || (branch ? t('gitView.stashes.untitled', { branch }) : t('gitView.stashes.untitledDetached'))
  }
  // The search runs over the displayed name, so a stash without a message is found by the title
  // made up for it. The branch is searched as well.
  const shown = fuzzyFilter(stashes ?? [], query, (stash) => [nameOf(stash), stash.branch])
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('gitView.stashes.title')}</DialogTitle>
        <DialogDescription>{t('gitView.stashes.description')}</DialogDescription>
      </DialogHeader>
      {count > 0 && (
        <div className="flex flex-wrap items-center gap-2 sm:flex-nowrap">
          <Input
            value={message}
            placeholder={t('gitView.stashes.messagePlaceholder')}
            aria-label={t('gitView.stashes.messagePlaceholder')}
            onChange={(event) => setMessage(event.target.value)}
            onKeyDown={(event) => event.key === 'Enter' && !isImeComposing(event) && void create()}
          />
          <Button disabled={busy !== null} title={t('gitView.stashes.includeUntrackedHint')} onClick={() => void create()}>
            {busy === 'new' && <Spinner />}
            {t(byCount(count, 'gitView.stashes.actions.stashCurrentSingle', 'gitView.stashes.actions.stashCurrentWithCount'), { count })}
          </Button>
        </div>
      )}
      {(stashes?.length ?? 0) >= searchedFrom && (
        <SearchInput inputSize="compact" value={query} label={t('gitView.stashes.searchPlaceholder')} onValueChange={setQuery} />
      )}
      {failure !== null && (
        <p role="alert" className="text-error wrap-anywhere">
          {t('gitView.stashes.toast.loadFailed')}: {failure}
        </p>
      )}
      {!stashes && failure === null && <Placeholder isBusy className="h-auto" />}
      {stashes && shown.length === 0 && (
        <p className="m-auto text-muted-foreground">{t(query ? 'gitView.stashes.empty.search' : 'gitView.stashes.empty.list')}</p>
      )}
      <ul className="mv-touch-buttons -mx-2 min-h-0 overflow-y-auto">
        {shown.map((stash) => (
          <li key={stash.commit} className="group flex items-center gap-1 rounded-md px-2 py-1.5 hover:bg-hover">
            <div className="min-w-0 flex-1">
              <p className="truncate" title={nameOf(stash)}>
                <bdi>{nameOf(stash)}</bdi>
              </p>
              <p className="truncate text-meta text-muted-foreground">
                {[
                  stash.message && stash.branch,
                  stash.fileCount !== undefined &&
                    t(byCount(stash.fileCount, 'gitView.stashes.fileCountSingle', 'gitView.stashes.fileCount'), { count: stash.fileCount }),
                  formatRelativeTimeShort(stash.time),
                ]
                  .filter(Boolean)
                  .join(' · ')}
              </p>
            </div>
            {actions.map(({ action, icon }) => {
              // The marker holds action and commit, as in "pop abc", so only the pressed button of
              // that one row spins while all the others are merely marked as disabled.
              const isRunning = busy === `${action} ${stash.commit}`
              return (
                <IconButton
                  key={action}
                  icon={isRunning ? 'loader-4' : icon}
                  iconClassName={isRunning ? 'animate-spin' : undefined}
                  label={t(`gitView.stashes.actions.${action}`)}
                  // Neither gone nor disabled meanwhile: the next keys would be for what lies behind the dialog.
                  aria-disabled={busy !== null || undefined}
                  className={action === 'drop' ? 'hover:text-error' : undefined}
                  // After the first half of a double click the next stash may stand there.
                  onClick={(event) => !findFirstHalf(event) && void change(stash, action)}
                />
              )
            })}
          </li>
        ))}
      </ul>
    </>
  )
}
