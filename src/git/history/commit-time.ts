import { useI18nStore } from '../../i18n/i18n-store'
import { formatRelativeTimeShort } from '../../sessions/lists/time-labels'

const dayLength = 86_400_000

/** Making one takes longer than drawing a row. */
const formatters = new Map<string, Intl.DateTimeFormat>()

function format(time: number, options: Intl.DateTimeFormatOptions): string {
  const { locale } = useI18nStore.getState()
  const key = `${locale} ${options.dateStyle} ${options.timeStyle}`
  if (!formatters.has(key)) formatters.set(key, new Intl.DateTimeFormat(locale, options))
  return formatters.get(key)!.format(time)
}

export function formatCommitTime(time: number): string {
  return Date.now() - time < dayLength ? formatRelativeTimeShort(time) : format(time, { dateStyle: 'medium' })
}

export function formatFullTime(time: number): string {
  return format(time, { dateStyle: 'full', timeStyle: 'short' })
}
