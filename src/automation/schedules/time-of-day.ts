// A time as tasks have it, "09:05", and the parts in which it is written.

export type TimeOfDay = { hour: number; minute: number }

const limit = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))
const pad = (value: number) => String(value).padStart(2, '0')

export function readTimeOfDay(time: string): TimeOfDay {
  const [, hour = '0', minute = '0'] = /^([01]\d|2[0-3]):([0-5]\d)$/.exec(time) ?? []
  return { hour: Number(hour), minute: Number(minute) }
}

export const writeTimeOfDay = ({ hour, minute }: TimeOfDay) => `${pad(hour)}:${pad(minute)}`

/** What the field of the hour shows: on a clock of twelve hours midnight is 12. */
export const showHour = (hour: number, has24Hours: boolean) => pad(has24Hours ? hour : hour % 12 || 12)

/** Numbers that no clock has become the nearest one. The half of the day stays. */
export function typeHour(time: TimeOfDay, typed: number, has24Hours: boolean): TimeOfDay {
  if (has24Hours) return { ...time, hour: limit(typed, 0, 23) }
  return { ...time, hour: (limit(typed, 1, 12) % 12) + (time.hour >= 12 ? 12 : 0) }
}

export const typeMinute = (time: TimeOfDay, typed: number): TimeOfDay => ({ ...time, minute: limit(typed, 0, 59) })

/** Past the end it begins anew, and changes nothing else: neither the hour by the minutes nor the half of the day. */
export function stepHour(time: TimeOfDay, by: 1 | -1, has24Hours: boolean): TimeOfDay {
  const hours = has24Hours ? 24 : 12
  return { ...time, hour: time.hour - (time.hour % hours) + ((time.hour + by + hours) % hours) }
}

export const stepMinute = (time: TimeOfDay, by: 1 | -1): TimeOfDay => ({ ...time, minute: (time.minute + by + 60) % 60 })

export const chooseHalf = (time: TimeOfDay, isAfternoon: boolean): TimeOfDay => ({
  ...time,
  hour: (time.hour % 12) + (isAfternoon ? 12 : 0),
})
