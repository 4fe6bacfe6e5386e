/*
 * Turns a saved schedule into the state of a form and back, checks it, and draws the fields for
 * it. readWhen fills one When with the parts of all kinds, WhenFields reports partial changes to
 * it, and writeSchedule keeps the parts that the chosen kind needs. The result goes to
 * listNextRuns; when that comes back empty, findHindrance names the reason. Both rely on findGap,
 * so a missing part is told apart from a schedule that is complete but can't run.
 */
import { findScheduleFault, nextRuns } from '../../contract/schedule-times'
import type { TaskSchedule } from '../../contract/scheduled-tasks'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { IconButton } from '../../ui/icon-button'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { listWeekdays, weekdayName } from './describe-task'
import { TimeOfDayInput } from './time-of-day-input'
import { currentZoneName, listZones, ownZone } from './time-zones'

type Kind = TaskSchedule['kind']
/** All that the form can hold at once: who tries another kind finds the former one as it was. */
export type When = { kind: Kind; times: string[]; weekdays: number[]; date: string; time: string; cron: string; timezone: string }

/**
 * The type makes sure that the entries are kinds, not that all kinds are here: one added to
 * TaskSchedule raises no error in this list.
 */
export const scheduleKinds: readonly Kind[] = ['daily', 'weekly', 'once', 'cron']
const today = () => {
  const now = new Date()
  // toISOString writes the date in UTC, so the clock is shifted first to get the local day. At
  // UTC+2 the offset is -120: 00:30 on the 5th is 22:30 UTC on the 4th, and adding 120 minutes
  // brings back the 5th. The day is that of the device, not of the schedule's zone.
  return new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 10)
}

/**
 * The schedule is spread over the defaults, so parts that its kind lacks stay filled. A cron
 * schedule still gets 09:00 and weekday 1 for the moment the user tries another kind.
 */
export function readWhen(schedule: TaskSchedule | undefined): When {
  const when: When = {
    kind: 'daily',
    times: ['09:00'],
    weekdays: [1],
    date: today(),
    time: '09:00',
    cron: '',
    timezone: ownZone(),
    ...schedule,
  }
  // Renamed after the merge, so that a saved zone is covered as well. With "Europe/Kiev" kept,
  // listZones would offer it next to "Europe/Kyiv".
  return { ...when, timezone: currentZoneName(when.timezone) }
}

/**
 * Parts of other kinds are dropped here, so they live no longer than the form's state.
 */
export function writeSchedule({ kind, times, weekdays, date, time, cron, timezone }: When): TaskSchedule {
  // Empty and repeated times go: 17:00, 09:00, 17:00 becomes 09:00, 17:00. Sorting as text gives
  // the order of the clock because hours and minutes have two digits.
  const sorted = [...new Set(times.filter(Boolean))].sort()
  if (kind === 'cron') return { kind, timezone, cron: cron.trim() }
  if (kind === 'once') return { kind, timezone, date, time }
  // toSorted makes a copy. The weekdays are still the array of the form's state, which must not be
  // reordered in place.
  return kind === 'daily' ? { kind, timezone, times: sorted } : { kind, timezone, times: sorted, weekdays: weekdays.toSorted() }
}

/** Empty while the schedule can't run. */
export function listNextRuns(schedule: TaskSchedule): number[] {
  // The gap is looked for first, so a half-filled schedule reaches neither findScheduleFault nor
  // nextRuns.
  if (findGap(schedule) !== null || findScheduleFault(schedule)) return []
  // A schedule of the kind "once" has a single moment; for the others up to three are asked for.
  return nextRuns(schedule, Date.now(), schedule.kind === 'once' ? 1 : 3)
}

/** What is still to be filled in. Browsers answer a date that is half written as an empty one. */
function findGap(schedule: TaskSchedule): TranslationKey | null {
  // The returns for cron and once also narrow the type: below them the schedule is daily or weekly
  // and has times.
  const { kind } = schedule
  if (kind === 'cron') return schedule.cron ? null : 'sessions.scheduledTasks.editor.validation.cronRequired'
  if (kind === 'once') return schedule.date && schedule.time ? null : 'sessions.scheduledTasks.editor.validation.dateAndTimeRequired'
  // Comes before the weekdays, so a weekly schedule that lacks both reports the missing time.
  if (schedule.times.length === 0) return 'sessions.scheduledTasks.editor.validation.atLeastOneTime'
  return kind === 'weekly' && schedule.weekdays.length === 0 ? 'sessions.scheduledTasks.editor.validation.atLeastOneWeekday' : null
}

/** Why a schedule without a next run can't be saved. */
export function findHindrance(schedule: TaskSchedule): TranslationKey {
  // Call it only when listNextRuns has answered nothing. It doesn't check that itself and would
  // name a fault for a good schedule too.
  const fault =
    schedule.kind === 'cron'
      ? 'sessions.scheduledTasks.editor.validation.cronInvalid'
      : 'sessions.scheduledTasks.editor.validation.timeIsOver'
  // What is missing goes first: an empty cron expression is reported as required, not as invalid.
  return findGap(schedule) ?? fault
}

/**
 * The second entry is the end of a translation key. The first is written into the field as it
 * stands and compared with the trimmed text to mark the chip as pressed.
 */
const cronExamples = [
  ['*/5 * * * *', 'every5min'],
  ['0 * * * *', 'everyHour'],
  ['0 9 * * 1', 'monday9am'],
  ['0 9,17 * * *', '9am5pm'],
  ['0 0 1 * *', 'firstOfMonth'],
] as const

/**
 * Keeps no state and offers no choice of the kind. onChange gets just the parts that changed, so
 * the caller has to merge them into the When it holds; replacing it would lose the rest. Lists are
 * passed on as new arrays, never changed in place. The button that removes a time is there only
 * while more than one is left, but the last weekday can be switched off, which findGap then
 * reports.
 */
export function WhenFields({ when, onChange }: { when: When; onChange(change: Partial<When>): void }) {
  const { t } = useI18n()
  const { kind, times, weekdays, date, time, cron, timezone } = when
  const weekStart = useUIStore((state) => state.weekStart)
  const timeLabel = t('sessions.scheduledTasks.editor.time')
  return (
    <>
      {kind === 'weekly' && (
        <div role="group" aria-label={t('sessions.scheduledTasks.editor.weekdays')} className="flex flex-wrap gap-1">
          {listWeekdays(weekStart).map((day) => (
            <Button
              key={day}
              variant="chip"
              size="xs"
              className="pointer-coarse:h-9"
              aria-pressed={weekdays.includes(day)}
              onClick={() =>
                onChange({ weekdays: weekdays.includes(day) ? weekdays.filter((other) => other !== day) : [...weekdays, day] })
              }
            >
              {weekdayName(day)}
            </Button>
          ))}
        </div>
      )}
      {kind === 'cron' && (
        <>
          <Input
            dir="ltr"
            aria-label={t('sessions.scheduledTasks.editor.cronExpression.label')}
            title={t('sessions.scheduledTasks.editor.cronExpression.label')}
            placeholder={t('sessions.scheduledTasks.editor.cronExpression.placeholder')}
            value={cron}
            className="font-mono"
            onChange={(event) => onChange({ cron: event.target.value })}
          />
          <div role="group" aria-label={t('sessions.scheduledTasks.editor.cronExpression.examples')} className="flex flex-wrap gap-1">
            {cronExamples.map(([example, name]) => (
              <Button
                key={example}
                variant="chip"
                size="xs"
                className="pointer-coarse:h-9"
                title={example}
                aria-pressed={cron.trim() === example}
                onClick={() => onChange({ cron: example })}
              >
                {t(`sessions.scheduledTasks.editor.cronExpression.examples.${name}`)}
              </Button>
            ))}
          </div>
        </>
      )}
      <div className="flex flex-wrap items-center gap-2">
        {kind === 'once' && (
          <>
            <Input
              type="date"
              aria-label={t('sessions.scheduledTasks.editor.date')}
              value={date}
              className="w-auto"
              onChange={(event) => onChange({ date: event.target.value })}
              // Safari writes signs that this field can't use where the selection is: in the editor that was written in last.
              onKeyDown={() => getSelection()?.removeAllRanges()}
            />
            <TimeOfDayInput label={timeLabel} value={time} onChange={(next) => onChange({ time: next })} />
          </>
        )}
        {(kind === 'daily' || kind === 'weekly') && (
          <>
            {times.map((each, index) => (
              <span key={index} className="mv-touch-buttons flex items-center">
                <TimeOfDayInput label={timeLabel} value={each} onChange={(next) => onChange({ times: times.with(index, next) })} />
                {times.length > 1 && (
                  <IconButton
                    icon="close"
                    label={t('sessions.scheduledTasks.editor.removeTime', { time: each })}
                    onClick={() => onChange({ times: times.toSpliced(index, 1) })}
                  />
                )}
              </span>
            ))}
            <Button variant="ghost" size="sm" className="px-2" onClick={() => onChange({ times: [...times, '17:00'] })}>
              <Icon name="add" />
              {t('sessions.scheduledTasks.editor.addTime')}
            </Button>
          </>
        )}
        <Select value={timezone} onValueChange={(zone) => onChange({ timezone: zone })}>
          <SelectTrigger aria-label={t('sessions.scheduledTasks.editor.timezone.label')} className="ms-auto max-w-52 max-sm:ms-0">
            <SelectValue>{timezone}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {listZones(timezone).map((zone) => (
              <SelectItem key={zone} value={zone}>
                {zone}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      </div>
    </>
  )
}
