/*
 * Asks the user for the remote and branch to push to, and for a sync also for those to fetch from.
 * A request from `targetsQuestion` opens it, once the stores have the status and the remotes of
 * that directory. The form starts from what `planSync` and the remaining remotes suggest, and
 * offers branch names from the Git store, which it asks to be loaded. It ends in
 * `targetsQuestion.answer`, with the targets or with null.
 */
import { useEffect, useId, useState, type FormEvent, type ReactNode } from 'react'
import type { GitStatus } from '../../contract/git'
import type { GitRemote } from '../../contract/git-network'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { fetchBranches } from '../state/git-state'
import { useGitStore } from '../state/git-store'
import { useTransfersStore } from '../network/transfers-store'
import { targetsQuestion, type TargetsRequest } from './ask-for-targets'
import { findTracked, isToBeFollowed, planSync, writableOf } from './sync-plan'

/** Where commits go, and for a sync where they come from, when that can't be told from the branch. */
export function SyncTargetsDialog() {
  const request = targetsQuestion.useRequest()
  const status = useGitStore((state) => (request ? state.directories.get(request.directory)?.status : undefined))
  const remotes = useTransfersStore((state) => (request ? state.remotes.get(request.directory) : undefined))
  // Falls short of an object as soon as one of the three is missing, so the form can count on all
  // of them.
  const shown = request && status && remotes && { ...request, status, remotes }
  // Nobody could answer what doesn't show.
  const isLost = request !== null && !shown
  // Answering null keeps the asker from waiting for a form that never appears. It happens in an
  // effect because it changes the question that is being rendered, and `void` keeps React from
  // taking the result for a cleanup function.
  useEffect(() => void (isLost && close()), [isLost])
  // A newer question begins anew.
  return shown ? <TargetsForm key={JSON.stringify(request)} {...shown} /> : null
}

type TargetsFormProps = TargetsRequest & { status: GitStatus; remotes: readonly GitRemote[] }

/**
 * Null stands for no choice. Cancelling, closing the dialog and a change of branch all end here.
 */
const close = () => targetsQuestion.answer(null)

/**
 * The suggestions are worked out once, when the form is mounted. A status that is refreshed while
 * it is open therefore doesn't overwrite what the user has picked, though the checks below do use
 * the new one.
 */
function TargetsForm({ directory, branch, action, refusedBy, status, remotes }: TargetsFormProps) {
  const { t } = useI18n()
  const { current, pushPlace } = status
  // The plan has no targets for a branch without a `pushPlace`. One that was begun from
  // `origin/main` then still gets `origin` and `main` suggested, from what it tracks.
  const [source] = useState(() => planSync(status, remotes).targets?.from ?? findTracked(status.tracking, remotes))
  // Read-only remotes and the one that refused are out. Of the others, the remote of the push
  // place wins; failing that, one is suggested only if it is the last one left. With `origin` and
  // `fork`, and `origin` having refused, that is `fork`; if neither had refused and there was no
  // push place, the user would have to choose.
  const [usual] = useState(() => {
    const possible = writableOf(remotes).filter(({ name }) => name !== refusedBy)
    return possible.find(({ name }) => name === pushPlace?.remote) ?? (possible.length === 1 ? possible[0] : undefined)
  })
  const [fromRemote, setFromRemote] = useState(source?.remote ?? '')
  const [fromBranch, setFromBranch] = useState(source?.branch ?? '')
  const [toRemote, setToRemote] = useState(usual?.name ?? '')
  // The branch of the push place fits its own remote only. If that remote was ruled out above, the
  // local name is suggested instead.
  const [toBranch, setToBranch] = useState((usual && usual.name === pushPlace?.remote && pushPlace.branch) || branch)
  // Undefined until the branches are loaded. Until then neither hint about unknown or new branches
  // shows, and a sync can't be submitted.
  const all = useGitStore((state) => state.directories.get(directory)?.branches?.all)
  useEffect(() => void fetchBranches(directory), [directory])
  // Another branch was checked out meanwhile.
  useEffect(() => {
    if (current !== branch) close()
  }, [current, branch])

  // Takes the remote's part off the names: for `origin`, `remotes/origin/idea` becomes `idea`. The
  // slash at the end of `start` keeps `remotes/origin2/idea` out.
  const branchesOf = (remote: string) => {
    const start = `remotes/${remote}/`
    return remote ? (all ?? []).flatMap((name) => (name.startsWith(start) ? [name.slice(start.length)] : [])) : []
  }
  const sources = branchesOf(fromRemote)
  const destination = toBranch.trim()
  // The list is there but has nothing from this remote, so the hint asks for a fetch first.
  const isUnknown = fromRemote && all && sources.length === 0
  // Judged by the loaded list, so a branch that was never fetched counts as new too. This changes
  // the hint but doesn't stop the push.
  const isNew = toRemote && all && destination && !branchesOf(toRemote).includes(destination)
  // The source of a sync has to be in the list, even if it was suggested. The destination may be a
  // new name, but not `HEAD`, which Git uses for whatever is checked out.
  const canSubmit = toRemote && destination && destination !== 'HEAD' && (action === 'push' || sources.includes(fromBranch))
  const submit = (event: FormEvent) => {
    // Otherwise the browser would send the form itself and load the page anew.
    event.preventDefault()
    if (!canSubmit) return
    // A push leaves `from` out, which is how `SyncTargets` marks it.
    targetsQuestion.answer({
      ...(action === 'sync' && { from: { remote: fromRemote, branch: fromBranch } }),
      to: { remote: toRemote, branch: destination },
    })
  }
  // Ties the input to its `datalist`, which it finds by an id that must be unique in the page.
  const suggestions = useId()
  // True for a push that also sets what the branch follows. The description and the button then
  // speak of publishing instead of a plain push.
  const isPublished = action === 'push' && isToBeFollowed(status)
  const verb = action === 'sync' ? 'gitView.sync.sync' : isPublished ? 'gitView.publish.title' : 'gitView.publish.push'
  return (
    <Dialog open onOpenChange={(open) => !open && close()}>
      <DialogContent className="max-h-[85dvh] overflow-y-auto">
        <DialogHeader>
          <DialogTitle>{t(action === 'sync' ? 'gitView.publish.syncTitle' : 'gitView.publish.pushTitle', { branch })}</DialogTitle>
          <DialogDescription>{t(isPublished ? 'gitView.publish.descriptionOfNew' : 'gitView.publish.description')}</DialogDescription>
        </DialogHeader>
        <form className="grid gap-4" onSubmit={submit}>
          {action === 'sync' && (
            <Group
              title={t('gitView.publish.fetchSource')}
              hint={isUnknown ? t('gitView.publish.fetchFirst') : addressOf(remotes, fromRemote, 'fetch')}
            >
              <Choice
                label={t('common.labelled', { label: t('gitView.publish.fetchSource'), value: t('gitView.publish.remote') })}
                placeholder={t('gitView.publish.selectRemote')}
                value={fromRemote}
                options={remotes.map(({ name }) => name)}
                onChange={(name) => {
                  // Each remote has its own branches, so the branch picked before doesn't outlive
                  // a change of remote.
                  setFromRemote(name)
                  setFromBranch('')
                }}
              />
              <Choice
                label={t('common.labelled', { label: t('gitView.publish.fetchSource'), value: t('gitView.publish.sourceBranch') })}
                placeholder={t('gitView.publish.sourceBranch')}
                value={fromBranch}
                options={sources}
                onChange={setFromBranch}
              />
            </Group>
          )}
          <Group
            title={t('gitView.publish.pushDestination')}
            hint={isNew ? t('gitView.publish.newBranch') : addressOf(remotes, toRemote, 'push')}
          >
            <Choice
              label={t('common.labelled', { label: t('gitView.publish.pushDestination'), value: t('gitView.publish.remote') })}
              placeholder={t('gitView.publish.selectRemote')}
              value={toRemote}
              options={remotes.map(({ name }) => name)}
              readOnly={remotes.filter(({ isReadOnly }) => isReadOnly).map(({ name }) => name)}
              onChange={setToRemote}
            />
            <Input
              value={toBranch}
              list={suggestions}
              aria-label={t('common.labelled', {
                label: t('gitView.publish.pushDestination'),
                value: t('gitView.publish.destinationBranch'),
              })}
              onChange={(event) => setToBranch(event.target.value)}
            />
            <datalist id={suggestions}>
              {branchesOf(toRemote).map((name) => (
                <option key={name} value={name} />
              ))}
            </datalist>
          </Group>
          <DialogFooter>
            <Button size="sm" variant="outline" onClick={close}>
              {t('gitView.common.cancel')}
            </Button>
            <ConfirmingButton question={branch} type="submit" disabled={!canSubmit}>
              {t(verb)}
            </ConfirmingButton>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Fetch and push addresses of a remote can differ, hence `kind`. A name that matches no remote, as
 * before one is chosen, still gives a string for the hint.
 */
function addressOf(remotes: readonly GitRemote[], name: string, kind: 'fetch' | 'push'): string {
  return remotes.find((remote) => remote.name === name)?.[kind].displayUrl ?? ''
}

/**
 * The hint keeps its minimum height without a text, so the form doesn't jump when one appears.
 */
function Group({ title, hint, children }: { title: string; hint: string; children: ReactNode }) {
  return (
    <fieldset className="grid min-w-0 gap-1.5">
      <legend className="mb-1.5 text-meta font-medium text-muted-foreground">{title}</legend>
      <div className="grid grid-cols-[minmax(0,2fr)_minmax(0,3fr)] gap-2">{children}</div>
      <p className="min-h-4 text-meta wrap-anywhere text-muted-foreground">{hint}</p>
    </fieldset>
  )
}

/**
 * The options serve as value, label and React key at once, so they must not repeat.
 */
type ChoiceProps = {
  label: string
  placeholder: string
  value: string
  options: readonly string[]
  /** The remotes that nothing can be sent to. */
  readOnly?: readonly string[]
  onChange: (value: string) => void
}

/**
 * Without options it is disabled, as the source branch is while its remote has no known ones.
 */
function Choice({ label, placeholder, value, options, readOnly = [], onChange }: ChoiceProps) {
  const { t } = useI18n()
  return (
    <Select value={value} onValueChange={onChange}>
      <SelectTrigger aria-label={label} disabled={options.length === 0} className="w-full">
        <SelectValue placeholder={placeholder} />
      </SelectTrigger>
      <SelectContent>
        {options.map((name) => {
          // A read-only remote stays in the list, marked and not selectable, so the user can see
          // why it can't be the destination.
          const isReadOnly = readOnly.includes(name)
          return (
            <SelectItem key={name} value={name} disabled={isReadOnly}>
              <span className="truncate">{isReadOnly ? t('gitView.publish.onlyRead', { name }) : name}</span>
            </SelectItem>
          )
        })}
      </SelectContent>
    </Select>
  )
}
