/*
 * Puts a provider's limit into words: its name, how much is used or left, and when it resets. The
 * describe functions do the work from a given translator and locale, so they also run outside
 * components; the hooks supply both from the context.
 */
import { formatMessageTime, type TimeFormatPreference } from '../../i18n/message-time'
import type { ProviderLimit } from '../../contract/usage'
import { formatDate } from '../../i18n/format-date'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { useUIStore } from '../../shell/ui-store'

export function useLimitName(limit: ProviderLimit): string {
  const { t, locale } = useI18n()
  return describeLimitName(limit, t, locale)
}

export function describeLimitName({ kind, seconds, model }: ProviderLimit, t: Translate, locale: string): string {
  const name = () => {
    // Any other kind is itself the last part of a translation key, so a new kind needs a text of
    // that name.
    if (kind !== 'time') return t(`settings.usage.limit.${kind}`)
    if (seconds === null) return t('settings.usage.limit.all')
    const hours = seconds / 3600
    // From 24 hours on the period is told in days: 18,000 seconds become 5 hours, 604,800 become
    // 168 hours and so 7 days.
    const [count, unit] = hours >= 24 ? [hours / 24, 'day'] : [hours, 'hour']
    const period = new Intl.NumberFormat(locale, { style: 'unit', unit, unitDisplay: 'long', maximumFractionDigits: 1 }).format(count)
    return t('settings.usage.limit.time', { period })
  }
  return model ? `${name()} · ${model}` : name()
}

/** How much is used, or left; what nobody knows says so. */
export function useLimitValue(limit: ProviderLimit, showsRest: boolean): string {
  const { t, locale } = useI18n()
  return describeLimitValue(limit, showsRest, t, locale)
}

export function describeLimitValue({ usedPercent, left }: ProviderLimit, showsRest: boolean, t: Translate, locale: string): string {
  const parts: string[] = []
  if (usedPercent !== null) {
    const share = (showsRest ? 100 - usedPercent : usedPercent) / 100
    // With 120 percent used, the rest of -20 shows as 0%, while the used share stays 120%.
    const percent = new Intl.NumberFormat(locale, { style: 'percent', maximumFractionDigits: 0 }).format(Math.max(0, share))
    parts.push(t(showsRest ? 'settings.usage.limit.leftPercent' : 'settings.usage.limit.usedPercent', { percent }))
  }
  if (left) {
    // Intl.NumberFormat throws on a currency that isn't three letters, so other units are written
    // plainly after the amount.
    const isCurrency = /^[A-Z]{3}$/.test(left.currency)
    const amount = isCurrency
      ? new Intl.NumberFormat(locale, { style: 'currency', currency: left.currency }).format(left.amount)
      : `${left.amount} ${left.currency}`
    parts.push(t('settings.usage.limit.leftAmount', { amount }))
  }
  // With neither a percentage nor an amount, the joined text is empty and the unknown text takes
  // its place.
  return parts.join(' · ') || t('settings.usage.limit.unknown')
}

/** When it begins anew; undefined where nobody knows. */
export function useLimitReset({ resetAt }: ProviderLimit): string | undefined {
  const { t } = useI18n()
  const clock = useUIStore((state) => state.timeFormatPreference)
  return resetAt === null ? undefined : t('settings.usage.limit.resets', { time: formatReset(resetAt, clock) })
}

/** People remember the day of the week on which a weekly limit begins anew. */
function formatReset(resetAt: number, clock: TimeFormatPreference): string {
  const time = formatMessageTime(resetAt, clock)
  // Hour 24 is the coming local midnight. On a Monday, 23:59 shows the time alone, and Tuesday
  // 0:00 already gets its weekday.
  const isLaterDay = resetAt >= new Date().setHours(24, 0, 0, 0)
  return isLaterDay ? `${formatDate(resetAt, { weekday: 'short' })}, ${time}` : time
}
