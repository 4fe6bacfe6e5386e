/*
 * Shows one issue or pull request and joins it to the actions that change it. `ItemView` loads the
 * detail, and until that arrives draws what the caller already knew. `Header` gives the state,
 * title and menu; `Body` needs the loaded detail and lays out facts, controls, conversation and
 * reply box. Actions and the refresh button share one `refresh`, which also renews data kept
 * outside this view. `Body` tracks which commit of a pull request the user has seen, and merging
 * and replying go by that one.
 */
import { type ReactNode, useRef, useState } from 'react'
import { findHost, useKnownHosts } from '../../accounts/accounts-store'
import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference, TrackerDetail } from '../../contract/trackers'
import { useGitStore } from '../../git/state/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { normalizePath } from '../../lib/paths'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectOfDirectory } from '../../sessions/projects/use-project-of-directory'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { keepWriterInPanel } from '../../ui/keep-focus'
import { lateView } from '../../ui/late-view'
import { LinkButton } from '../../ui/link-button'
import { FailureLine } from '../../ui/load-failure'
import { PanelNotice } from '../../ui/panel-notice'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { LabelsControl, ReviewersControl } from '../actions/item-lists'
import { MergeControl } from '../actions/merge-control'
import { ReplyBox } from '../actions/reply-box'
import { useHostActions, type ItemActions } from '../actions/use-host-actions'
import { WorkMenu } from '../actions/work-menu'
import { wishForItem } from '../actions/worktree-wish'
import { attachComments, attachFailedChecks } from '../attaching/attach-to-chat'
import { linkItems } from '../attaching/link-items'
import { loadRepositoryFacts, useReferenceDetail } from '../data/references'
import { refreshBranchPulls } from '../pulls/follow-branch-pulls'
import { Activity } from './activity'
import { TextPlace } from './host-pictures'
import { HostText } from './host-text'
import { itemLabel, lookOfItem } from './item-looks'
import { ChecksSummary, ItemField, ItemTime, LabelChips, Person } from './item-parts'
import { pullLinks } from './pull-links'
import { useHeldField } from './use-held-field'
import { useLookingAgain } from './use-looking-again'

/**
 * The dialog's module is imported separately from this view; `then` picks its named export out of
 * the module.
 */
const ChecksDialog = lateView(() => import('../checks/checks-dialog').then((module) => module.ChecksDialog))

type ItemViewProps = {
  /** As far as it is known before its host has answered. */
  item: Pick<RepositoryReference, 'kind' | 'number'> & Partial<RepositoryReference>
  /** Of the repository in which it lies. */
  context: SourceControlContext
  /** The folder beside which it shows. */
  directory: string
  /** Where an agent can begin to work on it. Left out: that of the folder. */
  project?: ProjectRecord
  /** Not in a hidden tab. */
  isVisible?: boolean
  /** The item is only looked at: nothing in it changes anything. */
  isReadOnly?: boolean
  /** What to do once it is over. It comes with that news, in the place of the button that merges: nothing is pushed away later. */
  nextSteps?: (state: 'merged' | 'closed') => ReactNode
  /** The item may differ from what lists tell of it now. */
  onChanged?: () => void
}

/** One issue or pull request with all that was said about it, and what can be done with it. Give it the item as its key. */
export function ItemView({ item, context, directory, project, isVisible, isReadOnly = false, nextSteps, onChanged }: ItemViewProps) {
  const { t } = useI18n()
  // Only kind, number and context are needed to load, so an item of which nothing else is known
  // can be opened too.
  const loaded = useReferenceDetail({ context, kind: item.kind, number: item.number }, isVisible)
  const { value: detail, failure, isLoading, reload } = loaded
  // Empty until the article is drawn, which happens only once there is a reference. The hooks
  // below therefore get the ref and not the element.
  const view = useRef<HTMLElement>(null)
  useLookingAgain(view, loaded, directory)
  useHeldField(view, detail !== undefined)
  // Only the reload of the detail is awaited: whoever waits for `refresh` knows that this view is
  // up to date, but not that the repository facts have arrived. `onChanged` is called before the
  // reload, so the caller must not expect the new detail at that moment.
  const refresh = async () => {
    refreshBranchPulls()
    void loadRepositoryFacts(context)
    onChanged?.()
    await reload()
  }
  const actions = useHostActions(context, refresh)
  // Fills the whole view only while there is no detail. If a later reload fails, the old detail
  // stays and the failure is shown as a line above it. The link to the host needs `url`, which a
  // barely known item may lack.
  if (!detail && failure) {
    return (
      <div className="flex flex-col gap-3 p-4">
        <FailureLine onTryAgain={reload}>{failure}</FailureLine>
        {item.url && (
          <div>
            <LinkButton isAlone onClick={() => void openExternalLink(item.url!)}>
              {t('references.picker.preview.open')}
            </LinkButton>
          </div>
        )}
      </div>
    )
  }
  // The loaded reference wins over the one handed in. Before it arrives, a `title` is the sign
  // that the caller gave a whole `RepositoryReference`; the cast rests on that, so a caller with
  // only some of the fields must leave the title out. With kind and number alone, the loading sign
  // shows instead.
  const reference = detail?.reference ?? ('title' in item ? (item as RepositoryReference) : null)
  if (!reference)
    return (
      <div role="status" aria-label={t('references.picker.loading')} className="mv-after-a-while flex justify-center p-8">
        <Spinner />
      </div>
    )
  // `Header` learns of read-only by getting null for its actions, while `Body` gets the actions
  // and `isReadOnly` side by side. Until the detail is there, the description from the known
  // reference stands in the place of `Body`.
  return (
    <TextPlace value={context}>
      <article ref={view} tabIndex={-1} className="flex flex-col gap-5 p-4 outline-none" onMouseDown={keepWriterInPanel}>
        <Header {...{ reference, detail, isLoading, refresh }} actions={isReadOnly ? null : actions} />
        {failure && <FailureLine onTryAgain={reload}>{t('references.picker.error.refresh', { error: failure })}</FailureLine>}
        {detail ? (
          <Body {...{ detail, context, directory, project, actions, isReadOnly, nextSteps }} />
        ) : (
          <HostText text={reference.body} />
        )}
      </article>
    </TextPlace>
  )
}

type HeaderProps = {
  reference: RepositoryReference
  /**
   * Undefined until the host has answered; the header then rests on `reference` alone.
   */
  detail: TrackerDetail | undefined
  isLoading: boolean
  refresh(): Promise<void>
  /**
   * Null leaves out the menu that closes and reopens; refreshing and opening at the host remain.
   */
  actions: ItemActions | null
}

/**
 * Draws the state, the repository, the number and the title. The state menu is missing for a
 * merged pull request, since that can be neither closed nor reopened.
 */
function Header({ reference, detail, isLoading, refresh, actions }: HeaderProps) {
  const { t } = useI18n()
  // `pull` can be null, but a default parameter steps in only for undefined, hence the `??
  // undefined`. Until the facts are there, an open pull request looks merely open; its look can
  // change once they arrive.
  const { icon, color, labelKey } = lookOfItem(reference, detail?.pull ?? undefined)
  const { owner, repo } = reference.sourceRepo
  return (
    <header className="flex flex-col gap-2">
      <div className="flex items-center gap-2">
        <span className={`inline-flex h-6 shrink-0 items-center gap-1.5 rounded-full border px-2 text-meta font-medium ${color}`}>
          <Icon name={icon} className="size-3.5" />
          {t(labelKey)}
        </span>
        <bdi className="min-w-0 truncate text-muted-foreground">
          {owner}/{repo}
        </bdi>
        <bdi className="shrink-0 text-muted-foreground">{itemLabel(reference)}</bdi>
        <span className="mv-touch-buttons ms-auto flex shrink-0">
          <IconButton
            icon="refresh"
            label={t('references.picker.preview.refresh')}
            iconClassName={isLoading ? 'animate-spin' : undefined}
            onClick={() => void refresh()}
          />
          <IconButton
            icon="external-link"
            label={t('references.picker.preview.open')}
            onClick={() => void openExternalLink(reference.url)}
          />
          {actions && reference.state !== 'merged' && <StateMenu reference={reference} actions={actions} />}
        </span>
      </div>
      <h2 className="text-ui-header font-semibold text-balance wrap-anywhere">
        <bdi>{reference.title}</bdi>
      </h2>
    </header>
  )
}

/** Closes an item, or opens it again. */
function StateMenu({ reference, actions }: { reference: RepositoryReference; actions: ItemActions }) {
  const { t } = useI18n()
  // Whatever is not open is offered for reopening: for an issue both "completed" and
  // "not_planned", for a pull request "closed".
  const isOpen = reference.state === 'open'
  const label = itemLabel(reference)
  const { kind, number } = reference
  // Asks for the opposite of the state drawn last: "open" sends "closed", anything else sends
  // "open". Both messages are put into words before the action runs, so they name what was asked
  // for even if the item has changed by the time the answer comes.
  const change = () =>
    actions.run(
      { type: 'set-state', kind, number, state: isOpen ? 'closed' : 'open' },
      {
        done: t(`sourceBoard.toast.${isOpen ? 'closed' : 'reopened'}`, { reference: label }),
        failed: t(`sourceBoard.toast.${isOpen ? 'closeFailed' : 'reopenFailed'}`, { reference: label }),
      },
    )
  // The entry is locked while `actions` is busy, so a second change cannot be chosen during the
  // first. An open pull request and an open issue have different icons for closing; reopening has
  // one for both.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="more-2" label={t('references.picker.preview.more')} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        <DropdownMenuItem disabled={actions.isBusy()} onSelect={() => void change()}>
          <Icon name={isOpen ? (kind === 'pull' ? 'git-close-pull-request' : 'checkbox-circle') : 'arrow-go-back'} />
          {t(`sourceBoard.actions.${isOpen ? 'close' : 'reopen'}`, { reference: label })}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

type BodyProps = Pick<ItemViewProps, 'context' | 'directory' | 'project' | 'nextSteps'> & {
  detail: TrackerDetail
  /**
   * Present in read-only mode too, so each control below has to test `isReadOnly` itself before it
   * uses them.
   */
  actions: ItemActions
  isReadOnly: boolean
}

/**
 * Mounted only once the detail is loaded, so the commit noted in its state at the start comes from
 * the host's answer and not from an older list. Without the item as the key of `ItemView`, that
 * state could pass from one pull request to another.
 */
function Body({ detail, context, directory, project, actions, isReadOnly, nextSteps }: BodyProps) {
  const { t } = useI18n()
  const { reference, pull } = detail
  const [areChecksOpen, setChecksOpen] = useState(false)
  // What is merged or approved is what the user has seen, though others push meanwhile.
  const headSha = reference.kind === 'pull' ? reference.headSha : ''
  // `useState` takes the head only at the first render. If the view opened at commit A and
  // somebody pushes B, `headSha` becomes B while this stays A, until the button in the notice sets
  // it to B.
  const [notedSha, setSeenSha] = useState(headSha)
  // Selects just the commit, so that other changes in the git store do not draw this view again.
  // Undefined when nothing is known of the folder.
  const ownSha = useGitStore(({ directories }) => directories.get(normalizePath(directory))?.status?.commit)
  // If the folder itself stands at the new head, its commits count as seen and no notice appears,
  // as after a push from there. This is worked out at each render and not stored: when the folder
  // moves on to another commit, `notedSha` counts again.
  const seenSha = ownSha === headSha ? headSha : notedSha
  const links = pullLinks.useEntries()
  // The user name of the account with which this repository is reached, for the reply box.
  // Undefined when the host or the account is not among the known ones.
  const account = findHost(useKnownHosts(), context)?.accounts.find(({ id }) => id === context.accountId)?.user.username
  // Asked for even when `project` is given, because a hook must run at every render; it is used
  // only if `project` is left out.
  const ownProject = useProjectOfDirectory(directory)
  // The button that opens the checks, in whatever state they are. It is placed further down only
  // if there is at least one check.
  const failed = pull?.checks && (
    <button type="button" className="hover:underline pointer-coarse:min-h-touch" onClick={() => setChecksOpen(true)}>
      <ChecksSummary checks={pull.checks} />
    </button>
  )
  // Two commits are in use below. `MergeControl` and `ReplyBox` get `seenSha`, so that a merge or
  // an approval applies to what the user looked at; the links and `Activity` get `headSha`, the
  // newest. "review_required" is told only while the item is open, other decisions afterwards too.
  // Merging is offered for an open pull request, and `nextSteps` takes that place once it is
  // merged or closed. The dialog is mounted only while it is open.
  return (
    <>
      {!isReadOnly && reference.state === 'open' && seenSha !== headSha && (
        <PanelNotice
          role="status"
          actions={
            <Button size="xs" onClick={() => setSeenSha(headSha)}>
              {t('references.picker.preview.showCommits')}
            </Button>
          }
        >
          {t('references.picker.preview.newCommits')}
        </PanelNotice>
      )}
      <dl className="flex flex-col gap-1">
        <ItemField label={t('references.picker.preview.author')}>
          <Person person={reference.author} />
        </ItemField>
        {reference.updatedAt && (
          <ItemField label={t('references.picker.preview.updated')}>
            <ItemTime time={reference.updatedAt} />
          </ItemField>
        )}
        {reference.assignees.length > 0 && (
          <ItemField label={t('references.picker.preview.assignees')}>
            {reference.assignees.map((person) => (
              <Person key={person.login} person={person} />
            ))}
          </ItemField>
        )}
        {reference.kind === 'pull' && (
          <ItemField label={t('references.picker.preview.branch')}>
            <span dir="ltr" className="min-w-0 font-mono text-meta wrap-anywhere">
              {reference.head} → {reference.base}
            </span>
          </ItemField>
        )}
        {pull && (
          <ItemField label={t('references.picker.preview.changes')}>
            <span className="flex items-center gap-2">
              <DiffCountsText added={pull.additions} removed={pull.deletions} />
              <span className="text-muted-foreground">{t('references.picker.preview.files', { count: pull.changedFiles })}</span>
            </span>
            {/* The buttons come a moment later, and are as high as this. */}
            {!isReadOnly && <span className="pointer-coarse:h-touch" />}
            {!isReadOnly &&
              links.map(({ id, part: Links }) => <Links key={id} {...{ context, directory, headSha }} number={reference.number} />)}
          </ItemField>
        )}
        {pull?.checks && pull.checks.total > 0 && <ItemField label={t('references.picker.preview.checks')}>{failed}</ItemField>}
        {pull?.reviewDecision && (reference.state === 'open' || pull.reviewDecision !== 'review_required') && (
          <ItemField label={t('references.picker.preview.review')}>{t(`references.picker.decision.${pull.reviewDecision}`)}</ItemField>
        )}
        {pull && reference.kind === 'pull' && !isReadOnly && (
          <ItemField label={t('references.picker.preview.reviewers')}>
            <ReviewersControl pull={reference} reviewers={pull.reviewers} {...{ context, actions }} />
          </ItemField>
        )}
        {(!isReadOnly || reference.labels.length > 0) && (
          <ItemField label={t('references.picker.preview.labels')}>
            {isReadOnly ? <LabelChips labels={reference.labels} /> : <LabelsControl item={reference} {...{ context, actions }} />}
          </ItemField>
        )}
      </dl>
      {!isReadOnly && (
        <div className="flex flex-wrap gap-2">
          {pull && reference.kind === 'pull' && reference.state === 'open' && (
            <MergeControl pull={reference} detail={pull} headSha={seenSha} {...{ context, actions, directory }} />
          )}
          {reference.kind === 'pull' && reference.state !== 'open' && nextSteps?.(reference.state)}
          <WorkMenu
            project={project ?? ownProject}
            variant={reference.kind === 'pull' ? 'outline' : undefined}
            wish={wishForItem(reference, context)}
            onLink={(chat) => linkItems(chat, context, [{ item: reference, withDiff: false }])}
          />
        </div>
      )}
      {reference.body.trim() ? (
        <HostText text={reference.body} />
      ) : (
        <p className="text-muted-foreground">{t('references.picker.preview.noDescription')}</p>
      )}
      {reference.bodyTruncated && <p className="text-meta text-muted-foreground">{t('references.picker.preview.truncated')}</p>}
      <Activity
        detail={detail}
        actions={isReadOnly ? null : actions}
        onAttach={isReadOnly ? undefined : (given) => attachComments(reference, given)}
        pull={pull && !isReadOnly ? { context, directory, headSha, number: reference.number } : undefined}
      />
      {!isReadOnly && <ReplyBox item={reference} headSha={seenSha} {...{ context, actions, account }} />}
      {areChecksOpen && reference.kind === 'pull' && (
        <ChecksDialog
          open
          onOpenChange={setChecksOpen}
          pull={reference}
          context={context}
          onAttachFailed={isReadOnly ? undefined : (runs) => attachFailedChecks(reference, runs)}
        />
      )}
    </>
  )
}
