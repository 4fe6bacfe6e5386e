/*
 * Shows one Linear issue with its state, fields, description, parts and comments. If the caller's
 * `issue` has a title it is drawn at once, while `useLinearIssue` loads the rest; the loaded issue
 * then takes over. A state picked in `StateControl` goes through `setLinearState`, and `onChanged`
 * tells the caller. Links to the parent and to parts call `onOpen` with an identifier, so the
 * caller decides what shows next.
 */
import { type ReactNode, useMemo, useRef, useState } from 'react'
import type { LinearIssue, LinearIssueSummary, LinearState } from '../../contract/linear'
import { useI18n } from '../../i18n/i18n-provider'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { FailureLine } from '../../ui/load-failure'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { TextPlace } from '../items/host-pictures'
import { HostText } from '../items/host-text'
import { ItemField, ItemTime, LabelChips, Person } from '../items/item-parts'
import { useHeldField } from '../items/use-held-field'
import { setLinearState, useLinearIssue, useLinearStates } from './linear-issues'
import { looks, priorityKey } from './linear-looks'
import { LinearWork } from './linear-work'

type LinearIssueViewProps = {
  /** As lists tell it, or only which one it is. */
  issue: LinearIssueSummary | Pick<LinearIssueSummary, 'identifier'>
  /** Where it is at Linear, for who can't see it here. */
  url?: string
  /**
   * Needed beside the identifier: details, states and changes are asked for within a workspace.
   */
  workspaceId: string
  /** Not in a hidden tab. */
  isVisible?: boolean
  /** Where agents work on it unless its team has another project. Left out: nobody can begin here. */
  usualProject?: ProjectRecord | null
  /** The issue's state was changed. Left out: the issue is only looked at. */
  onChanged?: () => void
  /** Shows what it is a part of, or one of its parts. */
  onOpen(identifier: string): void
}

/**
 * `Person` is given a login, for which the display name serves. Nobody stays nobody: a `null` is
 * passed on and not made into an object.
 */
const personOf = (who: LinearIssue['assignee']) => who && { login: who.displayName, avatarUrl: who.avatarUrl }

/** One issue with all that was said about it. Give it the issue as its key. */
export function LinearIssueView({ issue, url: address, workspaceId, isVisible, usualProject, onChanged, onOpen }: LinearIssueViewProps) {
  const { t } = useI18n()
  const { identifier } = issue
  const { value: detail, failure, isLoading, reload } = useLinearIssue({ workspaceId, identifier }, isVisible)
  // Stays the same object until the workspace changes, so a render alone gives `TextPlace` no new
  // value.
  const place = useMemo(() => ({ provider: 'linear' as const, workspaceId }), [workspaceId])
  // The loaded issue wins over the one from the list. An `issue` that is only an identifier has no
  // `title`, and then nothing is known until the answer.
  const known = detail ?? ('title' in issue ? issue : null)
  const view = useRef<HTMLElement>(null)
  // The article is mounted only once something is known. The flag changes at that moment and runs
  // the hook's effect again; with the ref alone the effect would have ended on an empty `view` and
  // never begun to watch. The call stands before the early return because hooks have to run in
  // every render.
  useHeldField(view, known !== null)
  // The link takes the `url` of the props, as the issue's own isn't known yet.
  if (!known)
    return failure ? (
      <div className="flex flex-col gap-3 p-4">
        <FailureLine onTryAgain={reload}>{failure}</FailureLine>
        {address && (
          <div>
            <LinkButton isAlone onClick={() => void openExternalLink(address)}>
              {t('linear.open')}
            </LinkButton>
          </div>
        )}
      </div>
    ) : (
      <Loading />
    )
  // A summary has these fields too. Description, parts and comments come only with `detail`.
  const { title, url, state, priority, assignee, team, labels, parent, updatedAt } = known
  // With `detail` a failure is worded as a failed refresh and the content stays; without it the
  // message stands alone and the spinner goes. A priority of 0 shows no field. `usualProject` is
  // compared with `undefined` because `LinearWork` still shows for `null`.
  return (
    <article ref={view} className="flex flex-col gap-5 p-4">
      <header className="flex flex-col gap-2">
        <div className="flex items-center gap-2">
          {onChanged ? <StateControl {...{ workspaceId, identifier, onChanged }} issue={known} /> : <StatePill state={state} />}
          <bdi className="min-w-0 truncate text-muted-foreground">
            {team.name} {identifier}
          </bdi>
          <span className="mv-touch-buttons ms-auto flex shrink-0">
            <IconButton
              icon="refresh"
              label={t('references.picker.preview.refresh')}
              iconClassName={isLoading ? 'animate-spin' : undefined}
              onClick={() => void reload()}
            />
            <IconButton icon="external-link" label={t('linear.open')} onClick={() => void openExternalLink(url)} />
          </span>
        </div>
        <h2 className="text-ui-header font-semibold text-balance wrap-anywhere">
          <bdi>{title}</bdi>
        </h2>
      </header>
      {failure && (
        <FailureLine onTryAgain={reload}>{detail ? t('references.picker.error.refresh', { error: failure }) : failure}</FailureLine>
      )}
      <dl className="flex flex-col gap-1">
        <ItemField label={t('linear.assignee')}>
          {assignee ? <Person person={personOf(assignee)} /> : t('linear.assignee.unassigned')}
        </ItemField>
        <ItemField label={t('references.picker.preview.updated')}>
          <ItemTime time={updatedAt} />
        </ItemField>
        {priority > 0 && <ItemField label={t('linear.priority')}>{t(priorityKey(priority))}</ItemField>}
        {labels.length > 0 && (
          <ItemField label={t('references.picker.preview.labels')}>
            <LabelChips labels={labels} />
          </ItemField>
        )}
        {parent && (
          <ItemField label={t('linear.partOf')}>
            <IssueLink issue={parent} onOpen={onOpen} />
          </ItemField>
        )}
      </dl>
      {usualProject !== undefined && <LinearWork issue={known} {...{ workspaceId, usualProject }} />}
      {detail && (
        <TextPlace value={place}>
          <Body issue={detail} onOpen={onOpen} />
        </TextPlace>
      )}
      {!detail && !failure && <Loading />}
    </article>
  )
}

/**
 * Fills the whole view while nothing is known, and the place of the body while there is only a
 * summary.
 */
function Loading() {
  const { t } = useI18n()
  return (
    <div role="status" aria-label={t('references.picker.loading')} className="mv-after-a-while flex justify-center p-8">
      <Spinner />
    </div>
  )
}

/**
 * The parent and the parts both have these two fields, so one link serves them.
 */
type IssueLinkProps = Pick<LinearIssueViewProps, 'onOpen'> & { issue: Pick<LinearIssueSummary, 'identifier' | 'title'> }

/**
 * Hands the identifier up instead of leading to an address, so the issue opens wherever the caller
 * shows it.
 */
function IssueLink({ issue: { identifier, title }, onOpen }: IssueLinkProps) {
  return (
    <button type="button" className="min-w-0 text-start wrap-anywhere hover:underline" onClick={() => onOpen(identifier)}>
      <bdi>
        {identifier} {title}
      </bdi>
    </button>
  )
}

/**
 * The progress is counted apart from the listed parts: `done` 3 and `total` 50 with `more` set
 * give `3/50+`.
 */
function Body({
  issue: {
    description,
    subIssues,
    subIssueProgress: { done, total, more },
    comments,
  },
  onOpen,
}: Pick<LinearIssueViewProps, 'onOpen'> & { issue: LinearIssue }) {
  const { t } = useI18n()
  // A description of blanks alone counts as none. The section of parts is left out when there are
  // none, while that of the comments stays and says so.
  return (
    <>
      {description.trim() ? (
        <HostText text={description} />
      ) : (
        <p className="text-muted-foreground">{t('references.picker.preview.noDescription')}</p>
      )}
      {subIssues.length > 0 && (
        <Section title={`${t('linear.parts')} ${done}/${total}${more ? '+' : ''}`}>
          <ul className="flex flex-col gap-1.5">
            {subIssues.map((part) => (
              <li key={part.id} className="flex items-start gap-2">
                <Icon
                  name={looks[part.state.type].icon}
                  aria-label={part.state.name}
                  className={`mt-0.5 shrink-0 ${looks[part.state.type].color}`}
                />
                <IssueLink issue={part} onOpen={onOpen} />
                {part.assignee && (
                  <span className="ms-auto min-w-0 shrink-0 text-muted-foreground">
                    <Person person={personOf(part.assignee)} />
                  </span>
                )}
              </li>
            ))}
          </ul>
        </Section>
      )}
      <Section title={t('references.picker.preview.comments')}>
        {comments.length === 0 && <p className="text-muted-foreground">{t('references.picker.preview.commentsEmpty')}</p>}
        {comments.map(({ id, user, createdAt, body }) => (
          <div key={id} className="flex flex-col gap-1.5 rounded-lg border p-3">
            <span className="flex items-center gap-2">
              <Person person={personOf(user)} />
              <span className="text-meta text-muted-foreground">
                <ItemTime time={createdAt} />
              </span>
            </span>
            <HostText text={body} />
          </div>
        ))}
      </Section>
    </>
  )
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-3">
      <h3 className="font-semibold">{title}</h3>
      {children}
    </section>
  )
}

function StatePill({ state }: { state: LinearState }) {
  // Icon and colour go by the type, the text by the state's own name, so two states of one type
  // look alike but can still be told apart.
  const { icon, color } = looks[state.type]
  return (
    <span className="inline-flex h-6 shrink-0 items-center gap-1.5 rounded-full border px-2 text-meta font-medium">
      <Icon name={icon} className={`size-3.5 ${color}`} />
      <bdi>{state.name}</bdi>
    </span>
  )
}

/**
 * `setLinearState` takes both names of the issue: the `id`, and the identifier together with the
 * workspace. The identifier is also the one named in the failure text.
 */
type StateControlProps = { issue: LinearIssueSummary; workspaceId: string; identifier: string; onChanged(): void }

/** The state, and the others that its team knows. */
function StateControl({ issue: { id, state, team }, workspaceId, identifier, onChanged }: StateControlProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  // Runs one change at a time, and choosing the current state again does nothing. The label isn't
  // touched here: it shows `state` from the props until the issue is given anew.
  const change = async (stateId: string) => {
    if (isBusy || stateId === state.id) return
    setBusy(true)
    // Caught here, as a rejection would skip `setBusy(false)` and leave the button disabled.
    await setLinearState({ workspaceId, identifier }, id, stateId).catch((error: Error) =>
      toast.failure(t('linear.stateFailed', { reference: identifier }), error),
    )
    setBusy(false)
    onChanged()
  }
  // While a change is under way the trigger is disabled and a spinner takes the place of the
  // state's icon.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="outline"
          size="xs"
          disabled={isBusy}
          aria-label={t('common.labelled', { label: t('references.picker.filter.group.status'), value: state.name })}
        >
          {isBusy ? (
            <Spinner className="size-3.5" />
          ) : (
            <Icon name={looks[state.type].icon} className={`size-3.5 ${looks[state.type].color}`} />
          )}
          <bdi>{state.name}</bdi>
          <Icon name="arrow-down-s" className="size-3.5" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        <StateChoices {...{ workspaceId, state }} teamId={team.id} onChoose={change} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

type StateChoicesProps = { workspaceId: string; teamId: string; state: LinearState; onChoose(stateId: string): Promise<void> }

function StateChoices({ workspaceId, teamId, state, onChoose }: StateChoicesProps) {
  const { t } = useI18n()
  // Asked for by team and not by issue, since the choices are the states of the team.
  const { value, failure } = useLinearStates({ workspaceId, teamId })
  // Loading and failure share one paragraph, with `alert` for the failure so that screen readers
  // announce it at once. A failure beside states that are already there doesn't show, and they can
  // still be chosen.
  if (!value)
    return (
      <p role={failure ? 'alert' : 'status'} className="max-w-64 p-3">
        {failure ?? t('references.picker.loading')}
      </p>
    )
  // The mark goes by the issue's state and not by the click, so it moves only when `state` does.
  return (
    <DropdownMenuRadioGroup value={state.id} onValueChange={(id) => void onChoose(id as string)}>
      {value.map(({ id, name, type }) => (
        <DropdownMenuRadioItem key={id} value={id} closeOnClick>
          <Icon name={looks[type].icon} className={looks[type].color} />
          <bdi>{name}</bdi>
        </DropdownMenuRadioItem>
      ))}
    </DropdownMenuRadioGroup>
  )
}
