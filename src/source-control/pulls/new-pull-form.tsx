/*
 * Renders the form that proposes a pull request for the checked out branch and hands the result to
 * `createPull`. What the user enters lives in the store of pull texts, under a key for runtime,
 * folder and branch. The rest is derived at each render: the target from the facts of the
 * repository, the base from where the branch began, title and text from a single own commit. Those
 * commits are read against refs that follow from target and base, so another base has them read
 * again. The same values decide whether the form can be sent.
 */
import { type ReactNode, useEffect, useId, useState } from 'react'
import { useRepositoryBinding } from '../../accounts/repository-bindings'
import type { GitLog, GitStatus } from '../../contract/git'
import { getGitLog } from '../../git/api/branches-api'
import { BranchSelect } from '../../git/branches/branch-select'
import { useBranchBeginning } from '../../git/branches/use-branch-beginning'
import { getRangeFiles } from '../../git/history/comparison-api'
import { publishElsewhere } from '../../git/sync/run-sync'
import { isAllPushed } from '../../git/sync/sync-plan'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { keepFocusInside } from '../../ui/field-box'
import { LinkButton } from '../../ui/link-button'
import { FailureLine } from '../../ui/load-failure'
import { PanelNotice } from '../../ui/panel-notice'
import { Spinner } from '../../ui/spinner'
import { Textarea } from '../../ui/textarea'
import { toast } from '../../ui/toast'
import { showAllPulls } from '../board/show-all-pulls'
import { placeOfItem } from '../data/host-place'
import { useRepositoryFacts } from '../data/references'
import { listBaseRefs } from './base-refs'
import { choosePullPlace, createPull } from './create-pull'
import { changePullTexts, usePullTexts, type PullTexts } from './pull-texts'
import type { BranchPlaceOnHost } from './use-branch-place'
import { useHostBranches } from './use-host-branches'

type NewPullFormProps = {
  directory: string
  /**
   * Its `current` names the branch that is proposed. A new object has the own commits read again,
   * even where the branch is the same.
   */
  status: GitStatus
  /** Of the branch that is checked out. */
  place: BranchPlaceOnHost
  /** Leads to where changes are committed. */
  onCommit(): void
  /** Begins, or has failed. What is created shows in place of the form as soon as its host tells of it. */
  onCreating(isOn: boolean): void
}

/** Title, text and where it is to go. The branch is published on the way. */
export function NewPullForm({ directory, status, place, onCommit, onCreating }: NewPullFormProps) {
  const { t } = useI18n()
  const { remote, name: head } = place
  // Whatever the branch is pushed to, and called there, the texts stay those of its work.
  const key = JSON.stringify([getRuntimeKey(), normalizePath(directory), status.current])
  const texts = usePullTexts((state) => state.texts[key]) ?? {}
  const change = (next: PullTexts) => changePullTexts(key, next)
  const { value: facts, failure: factsFailure, reload: reloadFacts } = useRepositoryFacts(place.context)
  // A remote may still have the name that the repository had before.
  const context = facts ? placeOfItem(place.context, facts) : place.context
  const upstream = facts?.upstream
  // Not having chosen counts as yes: a fork offers its work to the original until the user unticks
  // that, which stores `false`.
  const target = upstream && texts.isForUpstream !== false ? upstream : { owner: context.owner, repo: context.repo }
  // Compares the objects, not their names. Without an upstream the target is a fresh literal, so
  // this is false there too.
  const isForUpstream = target === upstream
  const {
    offered,
    search: searchBranches,
    failure: branchesFailure,
    reload: reloadBranches,
  } = useHostBranches(placeOfItem(context, target))
  const beginning = useBranchBeginning(normalizePath(directory), status.current)
  // What is proposed once stays, whatever an agent checks out meanwhile.
  const [made, setMade] = useState<string>()
  // Set while rendering, which React allows because the condition no longer holds the next time.
  // Only the remote's name is cut off: `remotes/origin/feature/a` becomes `feature/a`, and a local
  // name stays as it is.
  if (made === undefined && beginning.isResolved && !beginning.failure) setMade(beginning.name.replace(/^remotes\/[^/]+\//, ''))
  const defaultBranch = (isForUpstream ? upstream?.defaultBranch : facts?.defaultBranch) ?? ''
  // Such a branch gets no proposed base, so nothing can be sent until the user picks one. The
  // "main" of a fork that goes to its original isn't meant.
  const isOfDefaultBranch = !isForUpstream && head === defaultBranch
  // Without the list of its branches nobody knows whether the host has that one.
  const isAwaited = made === undefined || (made !== '' && made !== defaultBranch && offered.length === 0)
  // With a beginning of `develop` and a default of `main`: empty while no branches are listed,
  // `develop` once the list has it, and `main` if the list lacks it or `develop` is the branch
  // itself.
  const usualBase = isAwaited ? '' : offered.includes(made) && made !== head ? made : defaultBranch
  // A base that the user has picked goes before any proposal. Ticking or unticking the upstream
  // clears it, since it was picked among the branches of the other repository.
  const base = texts.base ?? (isOfDefaultBranch ? '' : usualBase)
  // They mostly fail together, and for the same reason.
  const failure =
    (!facts && factsFailure) || (offered.length === 0 && branchesFailure) || (made === undefined && !base && beginning.failure)
  // Only the first failure is shown, so trying again reads all three sources and not just the one
  // that is named.
  const readAgain = () => {
    void reloadFacts()
    void reloadBranches()
    beginning.reload()
  }
  const [isCreating, setCreating] = useState(false)
  const [isWriting, setWriting] = useState(false)
  const [isTouched, setTouched] = useState(false)
  const titleId = useId()
  const changedFiles = status.files.length
  // Also true where everything is pushed but to another remote than that of `place`, and where no
  // push place is known.
  const needsPush = !isAllPushed(status) || status.pushPlace?.remote !== remote
  const { read: binding } = useRepositoryBinding(directory)
  // Without a push place this isn't offered, because `create` then asks for the remote itself.
  const canGoElsewhere = needsPush && status.pushPlace && binding && binding.remotes.filter(({ mode }) => mode !== 'anonymous').length > 1
  // Names clash only within one repository. From a fork, `main` may go into the `main` of the
  // original.
  const isSame = !isForUpstream && base === head
  const hasBase = base !== '' && !isSame
  const range = { directory, branch: status.current, remote, head, target: placeOfItem(context, target), base }
  // An empty list keeps the hook from reading. It then answers undefined, as it does while it
  // reads.
  const own = useOwnCommits(directory, status, hasBase ? listBaseRefs(range) : [])
  // What the fork has already may still be new to its original.
  const isEmpty = !isForUpstream && own?.length === 0
  // A single commit has said it already.
  const only = own?.length === 1 ? own[0] : undefined
  // `??` falls back only where nothing was entered: a title that the user has emptied stays empty
  // and doesn't turn into the commit's again. With two commits or more there is no proposal.
  const title = texts.title ?? only?.message ?? ''
  const body = texts.body ?? only?.body.trim() ?? ''
  // Whoever is quick would be asked for a title that is about to come.
  const isTitleAwaited = own === undefined && texts.title === undefined
  const targetName = `${target.owner}/${target.repo}`

  // Checks again what the button bars, because while creating it is only `aria-disabled` and still
  // submits. Being touched comes first, so that a missing title is pointed out even though nothing
  // is sent.
  const create = async () => {
    setTouched(true)
    if (isCreating || !title.trim() || !base || isSame || isEmpty) return
    // Null ends it before anything is marked as busy, so there is nothing to take back.
    const goal = status.pushPlace ? { remote, head, context } : await choosePullPlace(directory, placeOfItem(context, target))
    if (!goal) return
    setCreating(true)
    onCreating(true)
    const isCreated = await createPull({
      ...goal,
      key,
      directory,
      branch: status.current,
      target,
      base,
      title,
      body,
      isDraft: texts.isDraft ?? false,
      needsPush,
    })
    setCreating(false)
    // `createPull` has forgotten the texts by then, so the title may be empty again. Still
    // touched, the form would complain about it until the pull request takes its place.
    if (isCreated) setTouched(false)
    else onCreating(false)
  }
  const write = async () => {
    setWriting(true)
    try {
      // Loaded inside the `try`, so that a module that can't be fetched is told like a text that
      // can't be written.
      const { writePullText } = await import('./write-pull-text')
      const written = await writePullText({ ...range, isMergeRequest: context.provider === 'gitlab' })
      // Read from the store anew, as `texts` is from the render in which the writing began. A
      // field is replaced if it is blank or still equals what was generated last: an untouched
      // "Add lamp" goes, an edited "Add lamps" stays.
      const now = usePullTexts.getState().texts[key] ?? {}
      // What the user has written stays, also meanwhile.
      const fill = (field: 'title' | 'body') => (now[field]?.trim() && now[field] !== now.written?.[field] ? now[field] : written[field])
      // `written` is kept beside the fields, for the next run to tell its own text from the
      // user's.
      change({ title: fill('title'), body: fill('body'), written })
    } catch (error) {
      toast.failure(t('gitView.pr.generateFailed'), error)
    } finally {
      setWriting(false)
    }
  }
  const heading = t('gitView.pr.new', { provider: context.provider })
  const problem = isTouched && !title.trim() ? t('gitView.pr.toast.titleRequired') : null
  return (
    <form
      className="flex flex-col gap-4 p-4"
      aria-label={heading}
      // Once the focus is nowhere, the panel goes on to the branch that an agent has switched to.
      onMouseDown={keepFocusInside}
      onSubmit={(event) => {
        // Otherwise the browser would submit the form itself and load the page anew.
        event.preventDefault()
        void create()
      }}
    >
      {isOfDefaultBranch && (
        <div className="-mx-4 -mt-4">
          <PanelNotice
            actions={
              <LinkButton onClick={() => showAllPulls(directory)}>{t('sourceBoard.allPulls', { provider: context.provider })}</LinkButton>
            }
          >
            {t('gitView.pr.ofDefaultBranch')}
          </PanelNotice>
        </div>
      )}
      <div className="flex items-center gap-2">
        <h2 className="text-ui-header font-semibold">{heading}</h2>
        <Button variant="ghost" size="xs" className="ms-auto" disabled={isWriting || !base} onClick={() => void write()}>
          {isWriting ? <Spinner className="size-3.5" /> : <Icon name="sparkling" className="size-3.5" />}
          {t('gitView.pr.generate')}
        </Button>
      </div>
      <Field id={titleId} label={t('gitView.pr.field.title')} problem={problem}>
        <Input
          id={titleId}
          value={title}
          spellCheck
          aria-invalid={problem ? true : undefined}
          onChange={(event) => change({ title: event.target.value })}
        />
      </Field>
      <Textarea
        rows={8}
        value={body}
        spellCheck
        aria-label={t('gitView.pr.field.body')}
        placeholder={t('gitView.pr.field.body')}
        onChange={(event) => change({ body: event.target.value })}
      />
      <Field label={t('gitView.pr.field.target', { head })} problem={isSame ? t('gitView.pr.toast.baseMustDifferFromHead') : null}>
        <BranchSelect
          directory={directory}
          branches={offered}
          value={base}
          onChange={(next) => change({ base: next })}
          onSearch={searchBranches}
          label={t('gitView.pr.field.target', { head })}
        />
      </Field>
      {upstream && (
        <Tick isOn={isForUpstream} onChange={(isOn) => change({ isForUpstream: isOn, base: undefined })}>
          {t('gitView.pr.field.upstream', { repository: `${upstream.owner}/${upstream.repo}` })}
        </Tick>
      )}
      {facts?.hasHiddenUpstream && <p className="text-warning">{t('gitView.pr.hiddenUpstream', { repository: targetName })}</p>}
      {failure && <FailureLine onTryAgain={readAgain}>{failure}</FailureLine>}
      <Tick isOn={texts.isDraft ?? false} onChange={(isDraft) => change({ isDraft })}>
        {t('gitView.pr.field.draft')}
      </Tick>
      {changedFiles > 0 && <p className="text-warning">{t('gitView.pr.uncommitted', { count: changedFiles })}</p>}
      {isEmpty && <p className="text-muted-foreground">{t('gitView.pr.noCommits')}</p>}
      <div className="flex flex-wrap gap-2">
        {changedFiles > 0 && <Button onClick={onCommit}>{t('diffView.actions.commit')}</Button>}
        {/* It keeps the focus while it is busy. */}
        <Button
          type="submit"
          variant={changedFiles > 0 ? 'outline' : 'default'}
          disabled={!base || isSame || isEmpty || isTitleAwaited}
          aria-disabled={isCreating}
        >
          {isCreating && <Spinner className="size-3.5" />}
          {t(needsPush ? 'gitView.pr.publishAndCreate' : 'gitView.pr.create', { repository: targetName })}
        </Button>
        {canGoElsewhere && (
          <Button variant="ghost" disabled={isCreating} onClick={() => void publishElsewhere(directory)}>
            {t('gitView.publish.elsewhere')}
          </Button>
        )}
      </div>
    </form>
  )
}

/**
 * The newest two commits that the branch has over its base, as far as that is known here. Without any its host would refuse it. Null:
 * nobody can tell. Undefined: they are still being read.
 */
function useOwnCommits(directory: string, status: GitStatus, baseRefs: readonly string[]): GitLog['all'] | null | undefined {
  // The list is a new array at each render and would start the effect every time. A string
  // compares by content, and it can be split again because names of refs hold no spaces.
  const base = baseRefs.join(' ')
  // Kept with the base that it was read for, so an answer about another one can be told apart.
  const [known, setKnown] = useState<{ base: string; commits: GitLog['all'] | null } | null>(null)
  useEffect(() => {
    let isNewest = true
    const look = async () => {
      // The full name, so that a tag of the same name isn't meant.
      const tip = `refs/heads/${status.current}`
      const { start } = await getRangeFiles(directory, base.split(' '), tip)
      // Two are enough to tell none, a single one and several apart, which is all the form asks.
      return (await getGitLog(directory, { from: start, to: tip, maxCount: 2 })).all
    }
    if (base)
      void look()
        .catch(() => null)
        .then((commits) => isNewest && setKnown({ base, commits }))
    // Runs before the next look and when the form goes. An answer that comes later is dropped and
    // can't replace a newer one.
    return () => {
      isNewest = false
    }
  }, [directory, status, base])
  // After a change from `main` to `develop` this is undefined until the new answer is there. If
  // only the status has changed, the former commits stay meanwhile, so title and button don't
  // flicker.
  return base !== '' && known?.base === base ? known.commits : undefined
}

/**
 * `id` ties the label to its control. Where it is left out, the control has to be given its label
 * itself, as the choice of the base is.
 */
function Field({ id, label, problem, children }: { id?: string; label: string; problem: string | null; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <label htmlFor={id} className="text-meta wrap-anywhere text-muted-foreground">
        {label}
      </label>
      {children}
      {problem && (
        <p role="alert" className="text-meta text-error">
          {problem}
        </p>
      )}
    </div>
  )
}

/**
 * The label encloses the checkbox, so a click on the text switches it too, without an id.
 */
function Tick({ isOn, onChange, children }: { isOn: boolean; onChange(isOn: boolean): void; children: ReactNode }) {
  return (
    <label className="flex min-h-7 items-center gap-2 pointer-coarse:min-h-touch">
      <Checkbox checked={isOn} onChange={onChange} />
      <span>{children}</span>
    </label>
  )
}
