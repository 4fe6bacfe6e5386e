import { useState } from 'react'
import { formatMessageTime } from '../../chat/messages/message-time'
import type { LimitProvider } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../settings/kit/settings-card'
import { useUIStore } from '../../shell/ui-store'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { describeFailure } from './describe-failure'
import { KeyForm } from './key-form'
import { LimitBar } from './limit-bar'
import { changeAccess, isWatched, type LimitsEntry, setWatched, useLimitsStore } from './limits-store'
import { modelProviderOf } from './model-provider'

export function ProviderRow({ provider, showsRest }: { provider: LimitProvider; showsRest: boolean }) {
  const { t } = useI18n()
  const { id, name, access, source, place } = provider
  const entry = useLimitsStore((state) => state.entries[id])
  const isInWorkStatus = useLimitsStore((state) => isWatched(state, id))
  const [isEntering, setEntering] = useState(false)
  const change = async (next: Parameters<typeof changeAccess>[1]) => {
    await changeAccess(id, next).catch(() => toast.error(t('settings.usage.access.saveFailed')))
  }
  const plan = entry?.limits?.plan
  const description = access === 'sign-in' && !source
    ? t('settings.usage.access.signInHint', { program: place, provider: name })
    : source === 'environment' && t('settings.usage.access.fromEnvironment', { name: place })
  return (
    <SettingsCardRow
      label={
        <span className="flex items-center gap-2">
          {/* Names stand in one column, also those of providers without a logo. */}
          <span className="size-4 shrink-0"><ProviderLogo providerId={modelProviderOf(id)} alt="" /></span>
          <bdi>{name}</bdi>
          {plan && <StatusBadge><bdi>{plan}</bdi></StatusBadge>}
          {entry?.isLoading && <Spinner className="size-3.5 text-muted-foreground" />}
        </span>
      }
      description={description}
      footer={
        isEntering
          ? <KeyForm provider={provider} onClose={() => setEntering(false)} />
          : entry && source && <Limits entry={entry} provider={provider} showsRest={showsRest} />
      }
    >
      {access === 'sign-in' && !source && (
        <Button variant="outline" size="sm" onClick={() => void change({ signIn: true })}>{t('settings.usage.access.useSignIn', { program: place })}</Button>
      )}
      {access === 'key' && !isEntering && (
        <Button variant={source ? 'ghost' : 'outline'} size="sm" onClick={() => setEntering(true)}>
          {t(source ? 'settings.usage.access.changeKey' : 'settings.usage.access.addKey')}
        </Button>
      )}
      {source && !isEntering && (
        <IconButton
          icon={isInWorkStatus ? 'eye' : 'eye-off'}
          label={t('settings.usage.showInWorkStatus', { provider: name })}
          tooltip={t(isInWorkStatus ? 'settings.usage.shownInWorkStatus' : 'settings.usage.hiddenInWorkStatus')}
          aria-pressed={isInWorkStatus}
          onClick={() => setWatched(id, !isInWorkStatus)}
        />
      )}
      {(source === 'saved' || source === 'sign-in') && !isEntering && (
        <IconButton
          icon="delete-bin"
          label={t(source === 'saved' ? 'settings.usage.access.forgetKey' : 'settings.usage.access.forgetSignIn', { provider: name })}
          onClick={() => void change(null)}
        />
      )}
    </SettingsCardRow>
  )
}

type LimitsProps = { entry: LimitsEntry; provider: LimitProvider; showsRest: boolean }

function Limits({ entry: { limits, failure }, provider, showsRest }: LimitsProps) {
  const { t } = useI18n()
  const clock = useUIStore((state) => state.timeFormatPreference)
  return (
    <div className="flex flex-col gap-3 ps-6">
      {failure && (
        <p role="alert" className="text-warning">
          {describeFailure(failure, provider, t)}
          {limits && ` ${t('settings.usage.stale', { time: formatMessageTime(limits.fetchedAt, clock) })}`}
        </p>
      )}
      {limits?.limits.map((limit, index) => <LimitBar key={index} limit={limit} showsRest={showsRest} />)}
      {limits?.limits.length === 0 && <p className="text-muted-foreground">{t('settings.usage.limit.none', { provider: provider.name })}</p>}
    </div>
  )
}
