/*
 * Draws a settings card with a row of choices for links and another for sessions. Each row takes
 * its value and setter from useSetting and is left out while that value is undefined. A choice
 * goes from milliseconds to text for the select, then back to a number or null for the setter.
 */
import { SettingsCard, SettingsCardRow } from '../../kit/settings/settings-card'
import { useSetting } from '../../kit/preferences/setting-values'
import { useI18n } from '../../i18n/i18n-provider'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'

const hour = 3_600_000
/**
 * Milliseconds, or null for a link that is bound to the tunnel alone. The first entry is 600,000
 * ms, which shows as 10 minutes. Sessions have no null, so their handler drops one.
 */
const linkTimes = [hour / 6, hour / 2, 2 * hour, 24 * hour, null]
const sessionTimes = [hour, 8 * hour, 24 * hour, 7 * 24 * hour]

/** For how long a link lets people in, and for how long they then stay. They hold for links and sessions from now on. */
export function TunnelLifetimes() {
  const { t } = useI18n()
  const [linkTime, setLinkTime] = useSetting('tunnelBootstrapTtlMs')
  const [sessionTime, setSessionTime] = useSetting('tunnelSessionTtlMs')
  return (
    <SettingsCard title={t('settings.morvalen.tunnel.lifetimes.title')}>
      {linkTime !== undefined && (
        <TimeRow
          label={t('settings.morvalen.tunnel.lifetimes.link')}
          item="tunnel.link-time"
          times={linkTimes}
          value={linkTime}
          onChange={setLinkTime}
        />
      )}
      {sessionTime !== undefined && (
        <TimeRow
          label={t('settings.morvalen.tunnel.lifetimes.session')}
          item="tunnel.session-time"
          times={sessionTimes}
          value={sessionTime}
          onChange={(time) => time !== null && setSessionTime(time)}
        />
      )}
    </SettingsCard>
  )
}

type TimeRowProps = {
  label: string
  item: string
  times: readonly (number | null)[]
  value: number | null
  onChange: (value: number | null) => void
}

function TimeRow({ label, item, times, value, onChange }: TimeRowProps) {
  const { t } = useI18n()
  // Null is handled before the comparisons, which need a number. The bounds are strict: 30 minutes
  // stays in minutes, exactly one hour becomes 1 hour, and exactly 24 hours becomes 1 day.
  const write = (time: number | null) => {
    if (time === null) return t('settings.morvalen.tunnel.lifetimes.asLongAsTunnel')
    if (time < hour) return t('settings.morvalen.tunnel.lifetimes.minutes', { count: Math.round(time / 60_000) })
    if (time < 24 * hour) return t('settings.morvalen.tunnel.lifetimes.hours', { count: Math.round(time / hour) })
    return t('settings.morvalen.tunnel.lifetimes.days', { count: Math.round(time / 24 / hour) })
  }
  // Another value than these, as from an earlier version, stays chosen.
  const offered = times.includes(value) ? times : [value, ...times]
  // The select deals in strings, so null travels as 'null'. It is turned back by hand, because
  // Number('null') would give NaN.
  return (
    <SettingsCardRow label={label} settingsItem={item}>
      <Select value={String(value)} onValueChange={(next) => onChange(next === 'null' ? null : Number(next))}>
        <SelectTrigger aria-label={label}>
          <SelectValue>{write(value)}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {offered.map((time) => (
            <SelectItem key={String(time)} value={String(time)}>
              {write(time)}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
