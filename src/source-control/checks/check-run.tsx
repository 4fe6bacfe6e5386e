/*
 * Draws one CI run as a row that can open to its details. Whether it is open is held by the
 * caller; the row passes clicks up and shows details if the run has some. Status and conclusion
 * pick the icon, the start and end times give the duration, and the details show output,
 * annotations and steps as far as they exist. A failed step folds out by itself through the native
 * `details` element, so no state here follows it.
 */
import { Fragment, type ReactNode } from 'react'
import type { CiRun } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { formatStopwatch } from '../../sessions/lists/time-labels'
import { openExternalLink } from '../../ui/external-link'
import { Icon, type IconName } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { useSecondTick } from '../../ui/use-ticker'
import { isFailedConclusion } from './failed-conclusion'

/**
 * Annotations past this number are not drawn, but the heading tells of them: with 45 it is given
 * 20 as shown and 45 as the total.
 */
const shownAnnotations = 20

/** What was skipped, or is too old to say anything, passed nothing. */
function lookOf({ status, conclusion }: CiRun): { icon: IconName; color: string } {
  // Comes before the conclusion is looked at, so a queued run gets the clock whatever its
  // conclusion says.
  if (status === 'queued') return { icon: 'time', color: 'text-muted-foreground' }
  if (isFailedConclusion(conclusion)) return { icon: 'close-circle', color: 'text-error' }
  // Any other conclusion, null included, gets the neutral look. A run in progress with no
  // conclusion lands here too, but its row draws a spinner in place of this icon.
  return conclusion === 'success'
    ? { icon: 'checkbox-circle', color: 'text-success' }
    : { icon: 'subtract', color: 'text-muted-foreground' }
}

export function CheckRun({ run, isOpen, onToggle }: { run: CiRun; isOpen: boolean; onToggle(): void }) {
  const { name, workflowName, status, output, annotations, steps, detailsUrl } = run
  // Empty strings count as nothing. A run without output, link, annotations or steps becomes a
  // plain row that cannot be clicked and that ignores `isOpen`.
  const hasDetails = Boolean(output?.title || output?.summary || output?.text || detailsUrl) || annotations.length + steps.length > 0
  const { icon, color } = lookOf(run)
  const row = (
    <>
      {status === 'in_progress' ? <Spinner className="size-4 text-warning" /> : <Icon name={icon} className={color} />}
      <bdi className="min-w-0 flex-1 truncate text-start">{workflowName && workflowName !== name ? `${workflowName} / ${name}` : name}</bdi>
      <Duration run={run} />
      {hasDetails && <Icon name={isOpen ? 'arrow-up-s' : 'arrow-down-s'} className="text-muted-foreground" />}
    </>
  )
  // Shared by the button and the plain row, so that both kinds line up in one list.
  const classes = 'flex h-10 w-full items-center gap-2.5 px-3'
  return (
    <li>
      {hasDetails ? (
        <button type="button" aria-expanded={isOpen} className={`${classes} hover:bg-hover`} onClick={onToggle}>
          {row}
        </button>
      ) : (
        <div className={classes}>{row}</div>
      )}
      {isOpen && hasDetails && <Details run={run} />}
    </li>
  )
}

/**
 * Shows the time so far for a run in progress and the whole time for one that has ended. Without a
 * start or an end it draws nothing, as for a queued run that has no times yet.
 */
function Duration({ run: { startedAt, completedAt, status } }: { run: CiRun }) {
  const isRunning = status === 'in_progress'
  const now = useSecondTick(isRunning)
  // A missing completion time stays falsy and an unreadable one parses to NaN, which is falsy as
  // well, so the check below catches both.
  const end = isRunning ? now : completedAt && Date.parse(completedAt)
  if (!startedAt || !end) return null
  // The difference is in milliseconds: a start at 10:00:00 and an end at 10:01:30 give 90000.
  return <span className="shrink-0 text-meta text-muted-foreground tabular-nums">{formatStopwatch(end - Date.parse(startedAt))}</span>
}

function Details({ run: { output, annotations, steps, detailsUrl } }: { run: CiRun }) {
  const { t } = useI18n()
  const shown = annotations.slice(0, shownAnnotations)
  return (
    <div className="flex flex-col gap-3 px-3 pb-4 ps-9.5 wrap-anywhere">
      {detailsUrl && (
        <div>
          <LinkButton isAlone onClick={() => void openExternalLink(detailsUrl)}>
            {t('gitView.pr.checks.openRun')}
          </LinkButton>
        </div>
      )}
      {output?.title && (
        <p className="font-medium">
          <bdi>{output.title}</bdi>
        </p>
      )}
      {output?.summary && (
        <p className="whitespace-pre-wrap">
          <bdi>{output.summary}</bdi>
        </p>
      )}
      {output?.text && (
        <pre dir="ltr" tabIndex={0} className="max-h-64 overflow-auto rounded-md bg-muted p-2 font-mono text-meta whitespace-pre-wrap">
          {output.text}
        </pre>
      )}
      {shown.length > 0 && (
        <Part title={t('gitView.pr.checks.annotations', { shown: shown.length, total: annotations.length })}>
          {shown.map(({ title, level, path, startLine, endLine, message, rawDetails }, index) => {
            const lines = startLine ? `:${startLine}${endLine && endLine !== startLine ? `-${endLine}` : ''}` : ''
            return (
              <li key={index} className="rounded-md border px-2.5 py-1.5">
                <p className="font-medium">
                  <bdi>{title || level}</bdi>
                </p>
                {path && (
                  <p dir="ltr" className="text-start font-mono text-meta text-muted-foreground">
                    {path}
                    {lines}
                  </p>
                )}
                <p className="whitespace-pre-wrap">
                  <bdi>{message}</bdi>
                </p>
                {rawDetails && (
                  <p className="text-meta whitespace-pre-wrap text-muted-foreground">
                    <bdi>{rawDetails}</bdi>
                  </p>
                )}
              </li>
            )
          })}
        </Part>
      )}
      {steps.length > 0 && (
        <Part title={t('gitView.pr.checks.steps')}>
          {steps.map((step, index) =>
            isFailedConclusion(step.conclusion) ? (
              <FailedStep key={index} step={step} />
            ) : (
              <li key={index} className="flex items-center gap-2 text-muted-foreground">
                <Icon name={step.conclusion === 'success' ? 'check' : 'subtract'} className="size-3.5" />
                <bdi>{step.name}</bdi>
              </li>
            ),
          )}
        </Part>
      )}
    </div>
  )
}

/** Opens for what helps to find it in the log. */
function FailedStep({ step: { name, number, conclusion, startedAt, completedAt } }: { step: CiRun['steps'][number] }) {
  const { t } = useI18n()
  // A missing time is passed on as it is, not formatted, so that its row can be left out below
  // instead of reading "Invalid Date".
  const timeOf = (time: string | undefined) => time && new Date(time).toLocaleString()
  // Pairs of label and value in the order they are shown. The label is also the React key, so no
  // two may read the same.
  const facts = [
    [t('gitView.pr.checks.stepNumber'), number],
    [t('gitView.pr.checks.stepConclusion'), conclusion],
    [t('gitView.pr.checks.stepStarted'), timeOf(startedAt)],
    [t('gitView.pr.checks.stepCompleted'), timeOf(completedAt)],
  ] as const
  return (
    <li>
      <details className="group/step">
        <summary className="flex items-center gap-2 text-error pointer-coarse:min-h-touch [&::-webkit-details-marker]:hidden">
          <Icon name="close-circle" className="size-3.5" />
          <bdi>{name}</bdi>
          <Icon name="arrow-down-s" className="size-3.5 text-muted-foreground group-open/step:rotate-180" />
        </summary>
        <dl className="grid grid-cols-[auto_1fr] gap-x-3 ps-5.5 text-meta text-muted-foreground">
          {facts.map(
            ([label, value]) =>
              value && (
                <Fragment key={label}>
                  <dt>{label}</dt>
                  <dd>
                    <bdi>{value}</bdi>
                  </dd>
                </Fragment>
              ),
          )}
        </dl>
      </details>
    </li>
  )
}

/**
 * Wraps its children in a `ul`, so they have to be `li` elements, as annotations and steps are.
 */
function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="flex flex-col gap-1.5">
      <h4 className="text-meta font-medium text-muted-foreground">{title}</h4>
      <ul className="flex flex-col gap-1.5">{children}</ul>
    </section>
  )
}
