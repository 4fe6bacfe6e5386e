/*
 * Draws the small pieces from which views of issues and pull requests are put together: people,
 * times, labels, checks and named facts. The pieces for people, times and checks accept null and
 * then show a substitute sign or nothing, so callers need not test first. State is held only for a
 * picture that failed to load; all else follows from the props.
 */
import { type ReactNode, useState } from 'react'
import type { CiSummary, TrackerLabel, TrackerPerson } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { lookOfChecks } from './item-looks'

/** The picture of somebody, or their first letter. */
export function Avatar({ person, className }: { person: TrackerPerson | null; className?: string }) {
  // The address that failed, not a mere flag: when the person gets another picture, `url` differs
  // from it and is tried.
  const [missing, setMissing] = useState<string>()
  const classes = mergeClassNames('size-4 shrink-0 rounded-full bg-active object-cover', className)
  const url = person?.avatarUrl
  if (url && url !== missing)
    return <img src={url} alt="" loading="lazy" referrerPolicy="no-referrer" className={classes} onError={() => setMissing(url)} />
  // Login "ada" gives "A", and no person gives "?". An empty login leaves the circle blank, as
  // `??` steps in only for null and undefined.
  const letter = person?.login.slice(0, 1).toUpperCase() ?? '?'
  return (
    <span aria-hidden="true" className={`${classes} flex items-center justify-center text-[0.625rem] font-medium text-muted-foreground`}>
      {letter}
    </span>
  )
}

export function Person({ person }: { person: TrackerPerson | null }) {
  return (
    <span className="inline-flex min-w-0 items-center gap-1.5">
      <Avatar person={person} />
      <bdi className="truncate">{person?.login ?? '—'}</bdi>
    </span>
  )
}

/** "3 h ago" */
export function ItemTime({ time }: { time: string | null }) {
  // No time and a text that cannot be parsed both become NaN, and so draw nothing. Past that test
  // `time` cannot be null, on which `time!` relies.
  const moment = time ? Date.parse(time) : NaN
  return Number.isNaN(moment) ? null : (
    <time dateTime={time!} title={new Date(moment).toLocaleString()}>
      {formatRelativeTimeShort(moment)}
    </time>
  )
}

/** In letters. */
const shortName = 8

/** `max`: more than these are only counted. */
export function LabelChips({ labels, max = Infinity }: { labels: readonly TrackerLabel[]; max?: number }) {
  // With five labels and a `max` of 3, three chips and "+2" are drawn. The default Infinity cuts
  // nothing, and no count appears. The name is the React key, so it should occur once in the list.
  return (
    <>
      {labels.slice(0, max).map(({ name, color }) => (
        <span
          key={name}
          title={name}
          // Where there is little room, long names are cut first.
          className={`inline-flex h-5 max-w-40 items-center gap-1.5 rounded-full border px-2 text-meta text-foreground ${name.length > shortName ? 'min-w-0' : 'shrink-0'}`}
        >
          <span aria-hidden="true" className="size-2 shrink-0 rounded-full" style={{ background: `#${color}` }} />
          <bdi className="truncate">{name}</bdi>
        </span>
      ))}
      {labels.length > max && (
        <span dir="ltr" className="text-meta">
          +{labels.length - max}
        </span>
      )}
    </>
  )
}

/** How the checks of a pull request stand. Nothing where there are none. */
export function ChecksSummary({ checks }: { checks: CiSummary | null }) {
  const { t } = useI18n()
  const look = lookOfChecks(checks)
  // Checks of an unknown state end here as well, since `lookOfChecks` gives no look for them.
  if (!checks || !look) return null
  const { state, total, failure, pending } = checks
  return (
    <span className="inline-flex items-center gap-1.5">
      <Icon name={look.icon} className={`size-3.5 ${look.color}`} />
      {state === 'success' && t('references.picker.preview.checksPassed')}
      {state === 'failure' && t('references.picker.preview.checksFailed', { failed: failure, total })}
      {state === 'pending' && t('references.picker.preview.checksPending', { pending, total })}
    </span>
  )
}

/** One fact about an item, with its name. */
export function ItemField({ label, children }: { label: string; children: ReactNode }) {
  // `dt` and `dd` belong in a `dl`, which the caller has to put around the fields.
  return (
    <div className="flex items-start gap-3 pointer-coarse:items-center">
      <dt className="flex min-h-6 w-22 shrink-0 items-center text-muted-foreground">{label}</dt>
      <dd className="flex min-h-6 min-w-0 flex-1 flex-wrap items-center gap-x-2 gap-y-1">{children}</dd>
    </div>
  )
}
