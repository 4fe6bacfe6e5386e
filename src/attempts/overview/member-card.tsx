/*
 * Draws the cards on which attempts are compared: one kind for an attempt that has a session,
 * another for one still starting. A member brings its status and a summary that may be missing or
 * only partly read, so text and facts are drawn from whatever has arrived. Opening, keeping,
 * detaching and archiving are left to callbacks, while a starting attempt is called off right here
 * through the outbox. While a result is being prepared, a checkbox takes the place of the status
 * and the row of buttons goes away.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { formatElapsed } from '../../i18n/durations'
import { formatNumber } from '../../i18n/format-number'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { ModelIcon } from '../../kit/pickers/picker-parts'
import { takeBackMessage } from '../../chat/outbox/outbox'
import { sumCost } from '../../chat/work-status/session-family'
import { SessionActivityIndicator } from '../../sessions/lists/session-activity-indicator'
import { useSessionNotificationStore } from '../../sync/activity/session-notification-store'
import { Button } from '../../ui/button'
import { Checkbox } from '../../ui/checkbox'
import { mergeClassNames } from '../../ui/class-names'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { Spinner } from '../../ui/spinner'
import { useSecondTick } from '../../ui/use-ticker'
import { useMemberLabel } from './member-label'
import { isWaitingForUser, type RunMemberStatus, statusLooks } from './member-status'
import { isFinished, type ShownMember, type StartingLane } from './use-run'

type MemberCardProps = {
  member: ShownMember
  /** While a result of several is being prepared: whether it is one of them, and how that changes. */
  choice: { isChosen: boolean; onToggle(): void } | null
  /**
   * Blocks keeping and the menu with detach and archive. The chat and the changes can still be
   * opened.
   */
  isBusy: boolean
  onOpenChat(): void
  onOpenChanges(): void
  /** Missing where there is nothing to keep it from. */
  onKeep?(): void
  /**
   * Offered in the menu whatever the status is, unlike `onKeep`, which needs a finished attempt.
   */
  onDetach(): void
  onArchive(): void
}

/**
 * `choice` switches the whole card between its two modes: null shows status and buttons, an object
 * shows the checkbox and fades the card while it isn't chosen.
 */
export function MemberCard({ member, choice, isBusy, onOpenChat, onOpenChanges, onKeep, onDetach, onArchive }: MemberCardProps) {
  const { t } = useI18n()
  const {
    sessionId,
    membership: { providerID, modelID },
    status,
    summary,
  } = member
  // Turned into a boolean inside the selector, so the card renders again when unread begins or
  // ends, not when a count goes from 2 to 3.
  const isUnread = useSessionNotificationStore(({ index }) => Boolean(index.session.unseenCount[sessionId]))
  const name = useMemberLabel(member)
  // Guards both ways to use a result: the checkbox is disabled without it, and the button to keep
  // the attempt isn't shown.
  const canChoose = isFinished(member)
  // `diff` may also be a word such as 'loading', or null where the attempt has no worktree of its
  // own. Since `typeof null` is 'object', null needs its own check before `files` is read.
  const hasChanges = typeof summary?.diff === 'object' && summary.diff !== null && summary.diff.files > 0
  return (
    <article
      aria-label={name}
      className={mergeClassNames(
        'flex min-w-0 flex-col gap-2 rounded-lg border bg-elevated p-3 transition-opacity',
        choice && !choice.isChosen && 'opacity-60',
      )}
    >
      <header className="flex min-w-0 items-center gap-2">
        <ModelIcon providerId={providerID} modelId={modelID} />
        <h3 className="min-w-0 flex-1 truncate font-medium">
          <bdi>{name}</bdi>
        </h3>
        {choice ? (
          <Checkbox
            ariaLabel={t('multirun.overview.card.selectAria', { name })}
            checked={choice.isChosen}
            disabled={!canChoose}
            onChange={choice.onToggle}
          />
        ) : (
          <>
            {isUnread && status !== 'working' && <SessionActivityIndicator state="unread" />}
            <StatusMark status={status} />
          </>
        )}
      </header>
      <CardText member={member} />
      <CardFacts member={member} />
      {!choice && (
        <footer className="flex flex-wrap items-center gap-0.5">
          <Button variant="outline" size="sm" className="px-2" onClick={onOpenChat}>
            {t('multirun.overview.card.openChat')}
          </Button>
          {hasChanges && (
            <Button variant="ghost" size="sm" className="px-2" onClick={onOpenChanges}>
              {t('multirun.overview.card.diff')}
            </Button>
          )}
          {onKeep && canChoose && (
            <Button
              variant="ghost"
              size="sm"
              className="px-2"
              disabled={isBusy}
              title={t('multirun.overview.card.keepHint')}
              onClick={onKeep}
            >
              {t('multirun.overview.card.keep')}
            </Button>
          )}
          <DropdownMenu>
            <DropdownMenuTrigger asChild>
              <IconButton
                icon="more-2"
                hasTooltip={false}
                label={t('multirun.overview.card.more', { name })}
                disabled={isBusy}
                className="ms-auto"
              />
            </DropdownMenuTrigger>
            <DropdownMenuContent align="end">
              <DropdownMenuItem onClick={onDetach}>{t('multirun.overview.card.detach')}</DropdownMenuItem>
              <DropdownMenuItem onClick={onArchive}>{t('multirun.overview.card.archive')}</DropdownMenuItem>
            </DropdownMenuContent>
          </DropdownMenu>
        </footer>
      )}
    </article>
  )
}

/**
 * Shows the spinner where the look has no icon, which is so for 'working' alone. `hasText` set to
 * false leaves just the mark, for places that have little room or name the status themselves.
 */
export function StatusMark({ status, hasText = true }: { status: RunMemberStatus; hasText?: boolean }) {
  const { t } = useI18n()
  const { icon, className } = statusLooks[status]
  const label = t(`multirun.overview.status.${status}`)
  return (
    <span className={mergeClassNames('flex shrink-0 items-center gap-1 text-meta', className)}>
      {icon ? <Icon name={icon} className="size-3.5" /> : <Spinner className="size-3.5" />}
      {hasText && label}
    </span>
  )
}

/**
 * The order of the checks is the rule here: what the status says wins over the reply, because a
 * reply held from an earlier turn may still be in the summary while the attempt works again or
 * waits for the user.
 */
function CardText({ member: { status, summary } }: { member: ShownMember }) {
  const { t } = useI18n()
  // Without a summary nothing has been read yet, which is treated like a reply that is on its way.
  const reply = summary?.reply ?? 'loading'
  const hint = 'text-muted-foreground'
  // The check also narrows the status to 'permission' or 'question', the two for which this key is
  // built.
  if (isWaitingForUser(status)) return <p className={hint}>{t(`multirun.overview.card.body.${status}`)}</p>
  if (status === 'working') return <p className={hint}>{t('multirun.overview.card.working')}</p>
  if (status === 'failed') {
    // The reply may still be loading or have been unreadable. Then there is no error to quote and
    // the general text stands in, so a failure shows at once and gets its reason later.
    const error = typeof reply === 'object' ? reply.error : undefined
    return (
      <p className="line-clamp-5 wrap-anywhere text-error">
        <bdi>{error ?? t('multirun.overview.card.body.failed')}</bdi>
      </p>
    )
  }
  if (status === 'notStarted') return <p className={hint}>{t('multirun.overview.card.body.notStarted')}</p>
  if (reply === 'loading') return <p className={hint}>…</p>
  if (reply === 'unavailable') return <p className={hint}>{t('multirun.overview.card.replyUnavailable')}</p>
  // An empty text falls through to the last line. The text keeps its line breaks, takes its
  // direction from its own words and is cut after five lines.
  if (reply.text)
    return (
      <p dir="auto" className="line-clamp-5 wrap-anywhere whitespace-pre-line">
        {reply.text}
      </p>
    )
  // Reached with a reply that was read and has no words. An attempt that was stopped gets its own
  // explanation for that.
  return <p className={hint}>{t(status === 'stopped' ? 'multirun.overview.card.body.stopped' : 'multirun.overview.card.noReply')}</p>
}

/**
 * Leaves out each figure that isn't known instead of showing a zero. A diff that is loading or
 * null shows nothing, an unreadable one says so, and one with 0 files is reported as no changes.
 */
function CardFacts({ member: { session, family, status, summary } }: { member: ShownMember }) {
  const { t } = useI18n()
  const isWorking = status === 'working'
  // `now` is used just for an attempt in its first run: created at 10,000 and drawn at 25,000, it
  // shows 15 seconds. Otherwise the time comes from the summary, so no tick is asked for.
  const now = useSecondTick(isWorking)
  const diff = summary?.diff
  // Where it was told to go on, nobody knows here since when.
  const workTime = isWorking && session.time.idle === undefined ? now - session.time.created : summary?.workTime
  // Undefined until the reply has been read, and then nothing is shown for it.
  const hasGoneOn = typeof summary?.reply === 'object' && summary.reply.hasGoneOn
  // Adds up the whole family, not the session alone. Small sums are never shown as zero: 0.003
  // becomes "<" with 0.01, 0.007 becomes 0.01 without the sign, and a cost of 0 is left out.
  const cost = sumCost(family)
  return (
    <p className="mt-auto flex flex-wrap items-center gap-x-3 gap-y-0.5 text-meta text-muted-foreground">
      {diff === 'unavailable' && <span>{t('multirun.overview.card.changesUnavailable')}</span>}
      {typeof diff === 'object' &&
        diff !== null &&
        (diff.files === 0 ? (
          <span>{t('multirun.overview.card.noChanges')}</span>
        ) : (
          <span className="flex gap-1.5">
            <DiffCountsText added={diff.insertions} removed={diff.deletions} />
            {t('multirun.overview.card.files', { count: diff.files })}
          </span>
        ))}
      {/* How long it has worked is known when its turn ends. */}
      {workTime !== undefined && !isWaitingForUser(status) && <span>{formatElapsed(workTime)}</span>}
      {cost > 0 && (
        <span>
          {cost < 0.005 && '<'}
          {formatNumber(Math.max(cost, 0.01), { style: 'currency', currency: 'USD', minimumFractionDigits: 2, maximumFractionDigits: 2 })}
        </span>
      )}
      {hasGoneOn && <span>{t('multirun.overview.card.hasGoneOn')}</span>}
    </p>
  )
}

/** An attempt that nobody can open yet. */
export function StartingCard({ lane }: { lane: StartingLane }) {
  const { t } = useI18n()
  const { providerID, modelID } = lane.membership
  // The label needs no more than the membership, so a lane without a session gets its name the
  // same way as a member does.
  const name = useMemberLabel(lane)
  // The hint about the start is for lanes with a worktree of their own. The button depends on
  // `canCallOff`, and the lane's id is what the outbox is given to take the message back.
  return (
    <article aria-label={name} className="flex min-w-0 flex-col gap-2 rounded-lg border border-dashed p-3">
      <header className="flex min-w-0 items-center gap-2">
        <ModelIcon providerId={providerID} modelId={modelID} />
        <h3 className="min-w-0 flex-1 truncate font-medium">
          <bdi>{name}</bdi>
        </h3>
        <span className="flex items-center gap-1 text-meta text-muted-foreground">
          <Spinner className="size-3.5" />
          {t('multirun.overview.starting')}
        </span>
      </header>
      {lane.membership.hasOwnWorktree && <p className="text-muted-foreground">{t('multirun.overview.startingHint')}</p>}
      {lane.canCallOff && (
        <Button
          variant="outline"
          size="sm"
          className="mt-auto w-fit px-2"
          aria-label={t('multirun.overview.callOffAria', { name })}
          onClick={() => takeBackMessage(lane.id)}
        >
          {t('multirun.overview.callOff')}
        </Button>
      )}
    </article>
  )
}
