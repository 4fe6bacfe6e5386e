/*
 * Shows a time such as "09:05" as two numeric fields, with a choice of the half of the day on a
 * clock of twelve hours. The value prop stays the source of truth: digits are kept aside while
 * they are typed, then turned into a whole time by the functions of time-of-day and handed to
 * onChange. Typing, keys, leaving a field and the half all end in commit. The entry must be
 * cleared before the focus moves, since the blur handler commits whatever is still held.
 */
import { type ChangeEvent, type KeyboardEvent, type MouseEvent, useRef, useState } from 'react'
import { getCurrentLocale } from '../../i18n/i18n-store'
import { useI18n } from '../../i18n/i18n-provider'
import type { TimeFormatPreference } from '../../i18n/message-time'
import { useUIStore } from '../../shell/ui-store'
import { Input } from '../../ui/input'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { selectLater } from '../../ui/select-text'
import {
  chooseHalf,
  readTimeOfDay,
  showHour,
  stepHour,
  stepMinute,
  type TimeOfDay,
  typeHour,
  typeMinute,
  writeTimeOfDay,
} from './time-of-day'

function usesWholeDay(clock: TimeFormatPreference): boolean {
  if (clock !== 'auto') return clock === '24h'
  // The formatter settles hour12 only when it formats an hour, so without the hour option "auto"
  // would come out as 24 hours in every locale.
  return new Intl.DateTimeFormat(getCurrentLocale(), { hour: 'numeric' }).resolvedOptions().hour12 !== true
}

function nameHalf(isAfternoon: boolean): string {
  // Formats 00:00 or 13:00 UTC and takes the word for the half of the day out of it. UTC is needed
  // on both sides: in a zone five hours behind, 0 would be 19:00 and give the wrong half. hour12
  // brings the word out even in locales that count to 24.
  const parts = new Intl.DateTimeFormat(getCurrentLocale(), { hour: 'numeric', hour12: true, timeZone: 'UTC' }).formatToParts(
    isAfternoon ? 13 * 3_600_000 : 0,
  )
  return parts.find(({ type }) => type === 'dayPeriod')?.value ?? (isAfternoon ? 'PM' : 'AM')
}

/** A press into the field that has the focus. Else browsers would put the caret between the digits, once the click is over. */
function selectAgain(event: MouseEvent<HTMLInputElement>): void {
  if (document.activeElement !== event.currentTarget) return
  event.preventDefault()
  event.currentTarget.select()
}

type Part = 'hour' | 'minute'
/**
 * The text is empty or one digit, because a second digit commits at once. Null means that the
 * fields show the time itself.
 */
type Typed = { part: Part; text: string } | null
const halves = { am: false, pm: true }

/**
 * Text fields for hour and minute. In some browsers the one of their own hands letters that it can't use to the editor that was written
 * in last. `value` is as tasks have it, "09:05".
 */
export function TimeOfDayInput({ value, label, onChange }: { value: string; label: string; onChange(time: string): void }) {
  const { t } = useI18n()
  const has24Hours = usesWholeDay(useUIStore((state) => state.timeFormatPreference))
  /** What is being typed. It begins empty, with the time as it is showing through. */
  const [typed, showTyped] = useState<Typed>(null)
  /** A field is left while the last key pressed in it is still being dealt with. */
  const latest = useRef<Typed>(null)
  const setTyped = (next: Typed) => {
    latest.current = next
    showTyped(next)
  }
  const fields = useRef<Record<Part, HTMLInputElement | null>>({ hour: null, minute: null })
  const time = readTimeOfDay(value)
  const half = time.hour >= 12 ? 'pm' : 'am'
  // For the minute, showHour with a whole day does nothing but pad: 5 becomes "05".
  const shown = { hour: showHour(time.hour, has24Hours), minute: showHour(time.minute, true) }

  // Stays silent when the text would be the same, so walking through the fields of a well-formed
  // time reports no change.
  const commit = (next: TimeOfDay) => writeTimeOfDay(next) !== value && onChange(writeTimeOfDay(next))
  const read = (part: Part, text: string) => {
    // An untouched field keeps the time. Number('') is 0, so leaving the minute of 09:05 would
    // otherwise write 09:00.
    if (!text) return time
    return part === 'hour' ? typeHour(time, Number(text), has24Hours) : typeMinute(time, Number(text))
  }
  const type = (part: Part, { target }: ChangeEvent<HTMLInputElement>) => {
    const text = target.value.replace(/\D/g, '').slice(0, 2)
    // One digit has to wait, as "1" may still become "14".
    if (text.length < 2) return setTyped({ part, text })
    commit(read(part, text))
    // With 09:05, typing "1" and "4" commits 14:05 while the held text is still "1". Were it not
    // cleared here, moving the focus would fire the blur handler, which would commit 01:05 over
    // it.
    setTyped(null)
    if (part === 'hour') fields.current.minute?.focus()
    else selectLater(target)
  }
  const handleKey = (part: Part, event: KeyboardEvent<HTMLInputElement>) => {
    const { key, currentTarget } = event
    // Keys act on what has been typed so far: "7" and then ArrowUp gives 8, not the hour before
    // plus one.
    const now = typed?.part === part ? read(part, typed.text) : time
    const by = key === 'ArrowUp' ? 1 : key === 'ArrowDown' ? -1 : null
    // Letters pressed with Ctrl or Meta are left alone, so that shortcuts such as select all and
    // print keep working.
    const named = !has24Hours && !event.ctrlKey && !event.metaKey ? { a: 'am' as const, p: 'pm' as const }[key.toLowerCase()] : undefined
    // A fully selected field has its selectionStart at 0 too, so ArrowLeft leaves a minute that
    // was just entered.
    const leaves = part === 'hour' ? key === 'ArrowRight' || key === ':' : key === 'ArrowLeft' && currentTarget.selectionStart === 0
    if (by === null && !named && !leaves) return
    event.preventDefault()
    setTyped(null)
    if (by !== null) commit(part === 'hour' ? stepHour(now, by, has24Hours) : stepMinute(now, by))
    else commit(named ? chooseHalf(now, halves[named]) : now)
    if (leaves) fields.current[part === 'hour' ? 'minute' : 'hour']?.focus()
    else selectLater(currentTarget)
  }
  const field = (part: Part) => (
    <Input
      ref={(element) => void (fields.current[part] = element)}
      inputMode="numeric"
      aria-label={t(`sessions.scheduledTasks.editor.time.${part}`)}
      className="w-11 px-1 text-center tabular-nums"
      value={typed?.part === part ? typed.text : shown[part]}
      placeholder={shown[part]}
      onFocus={() => setTyped({ part, text: '' })}
      onMouseDown={selectAgain}
      onBlur={() => {
        // Asks the ref, not the state: the state seen by this handler is that of the last render
        // and may still hold digits that have been dealt with.
        if (latest.current?.part !== part) return
        commit(read(part, latest.current.text))
        setTyped(null)
      }}
      onChange={(event) => type(part, event)}
      onKeyDown={(event) => handleKey(part, event)}
    />
  )
  return (
    <span role="group" aria-label={label} className="flex items-center gap-1">
      {/* Digits run from left to right in every language. */}
      <span dir="ltr" className="flex items-center gap-1">
        {field('hour')}:{field('minute')}
      </span>
      {!has24Hours && (
        <Select value={half} onValueChange={(next) => commit(chooseHalf(time, next === 'pm'))}>
          <SelectTrigger aria-label={t('sessions.scheduledTasks.editor.time.half')}>
            <SelectValue>{nameHalf(halves[half])}</SelectValue>
          </SelectTrigger>
          <SelectContent>
            {(['am', 'pm'] as const).map((each) => (
              <SelectItem key={each} value={each}>
                {nameHalf(halves[each])}
              </SelectItem>
            ))}
          </SelectContent>
        </Select>
      )}
    </span>
  )
}
