/*
 * Draws the settings row of one limit provider: how it is accessed, whether its limits show in the
 * work status, and the limits last loaded. The row reads its entry and watch state from the limits
 * store by the provider's id and writes back through the same store, so only whether the key form
 * is open is held here. While that form is open it takes the footer from the limits, and the row's
 * key, watch and delete buttons go away. The per-model toggles appear only while the provider
 * itself is watched.
 */
import { useState } from 'react'
import { formatMessageTime } from '../../i18n/message-time'
import type { LimitProvider } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { useUIStore } from '../../shell/ui-store'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { describeFailure } from './describe-failure'
import { KeyForm } from './key-form'
import { LimitBar } from './limit-bar'
import { changeAccess, isModelWatched, isWatched, type LimitsEntry, setModelWatched, setWatched, useLimitsStore } from './limits-store'
import { modelProviderOf } from './model-provider'

export function ProviderRow({ provider, showsRest }: { provider: LimitProvider; showsRest: boolean }) {
  const { t } = useI18n()
  const { id, name, access, source, place } = provider
  const entry = useLimitsStore((state) => state.entries[id])
  const isInWorkStatus = useLimitsStore((state) => isWatched(state, id))
  const [isEntering, setEntering] = useState(false)
  // Takes what `changeAccess` takes as its second argument: an object to set access, null to
  // forget it. The catch turns a rejection into a toast, so the promise resolves either way and
  // click handlers can drop it with `void`.
  const change = async (next: Parameters<typeof changeAccess>[1]) => {
    await changeAccess(id, next).catch(() => toast.error(t('settings.usage.access.saveFailed')))
  }
  const clock = useUIStore((state) => state.timeFormatPreference)
  // With no entry, or an entry without limits, the empty object makes both values undefined, which
  // leaves out the badge and the time.
  const { plan, fetchedAt } = entry?.limits ?? {}
  // Parts that don't apply are false and filtered out before joining. An environment key with
  // loaded limits gives two sentences with a space between them; a provider with `access` 'key',
  // no source and no limits gives an empty string. The time is compared with undefined, so a
  // timestamp of 0 would still count.
  const description = [
    access === 'sign-in' && !source && t('settings.usage.access.signInHint', { program: place, provider: name }),
    source === 'environment' && t('settings.usage.access.fromEnvironment', { name: place }),
    fetchedAt !== undefined && t('settings.usage.asOf', { time: formatMessageTime(fetchedAt, clock) }),
  ]
    .filter(Boolean)
    .join(' ')
  // The logo's span hides every child but its first, so the cloud icon shows only when
  // `ProviderLogo` renders no element. Limits need both an entry and a source, so an entry that
  // outlives its access is not drawn. Only a saved key or a sign-in gets the delete button; a key
  // from the environment does not.
  return (
    <SettingsCardRow
      label={
        <span className="flex items-center gap-2">
          <span aria-hidden="true" className="size-4 shrink-0 *:not-first:hidden">
            <ProviderLogo providerId={modelProviderOf(id)} alt="" />
            <Icon name="cloud" className="text-muted-foreground" />
          </span>
          <bdi>{name}</bdi>
          {plan && (
            <StatusBadge>
              <bdi>{plan}</bdi>
            </StatusBadge>
          )}
          {entry?.isLoading && <Spinner className="size-3.5 text-muted-foreground" />}
        </span>
      }
      description={description}
      footer={
        isEntering ? (
          <KeyForm provider={provider} onClose={() => setEntering(false)} />
        ) : (
          entry && source && <Limits entry={entry} provider={provider} showsRest={showsRest} isInWorkStatus={isInWorkStatus} />
        )
      }
    >
      {access === 'sign-in' && !source && (
        <Button
          variant="outline"
          size="sm"
          className="h-auto min-h-7 max-w-full py-1 whitespace-normal pointer-coarse:h-auto pointer-coarse:min-h-9"
          onClick={() => void change({ signIn: true })}
        >
          {t('settings.usage.access.useSignIn', { program: place })}
        </Button>
      )}
      {access === 'key' && !isEntering && (
        <Button variant={source ? 'ghost' : 'outline'} size="sm" onClick={() => setEntering(true)}>
          {t(source ? 'settings.usage.access.changeKey' : 'settings.usage.access.addKey')}
        </Button>
      )}
      {source && !isEntering && <WatchButton name={name} isWatched={isInWorkStatus} onChange={(isWanted) => setWatched(id, isWanted)} />}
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

type WatchButtonProps = { name: string; isWatched: boolean; className?: string; onChange: (isWanted: boolean) => void }

/**
 * Holds no state: it reports the opposite of `isWatched` and waits for the new prop. The prop is
 * renamed because the imported `isWatched` function has the same name. The label stays the same in
 * both states, with `aria-pressed` telling them apart, while icon and tooltip change.
 */
function WatchButton({ name, isWatched: isOn, className, onChange }: WatchButtonProps) {
  const { t } = useI18n()
  return (
    <IconButton
      icon={isOn ? 'eye' : 'eye-off'}
      label={t('settings.usage.showInWorkStatus', { provider: name })}
      tooltip={t(isOn ? 'settings.usage.shownInWorkStatus' : 'settings.usage.hiddenInWorkStatus')}
      aria-pressed={isOn}
      className={className}
      onClick={() => onChange(!isOn)}
    />
  )
}

type LimitsProps = { entry: LimitsEntry; provider: LimitProvider; showsRest: boolean; isInWorkStatus: boolean }

/**
 * A failure and limits can show together, the message above the bars. An empty list gets its own
 * text, while limits that are undefined draw nothing, so "none" is not claimed before an answer is
 * there.
 */
function Limits({ entry: { limits, failure }, provider, showsRest, isInWorkStatus }: LimitsProps) {
  const { t } = useI18n()
  const { id, name } = provider
  // Subscribing to this field redraws the toggles when a model is switched; `isModelWatched` is
  // then given just this part of the state.
  const watchedModels = useLimitsStore((state) => state.watchedModels)
  // Called only for a limit that names a model, while the provider is watched. The button's name
  // joins provider and model, so that toggles of several models can be told apart by their labels.
  const controlOf = (model: string) => {
    const isOn = isModelWatched({ watchedModels }, id, model)
    const change = (isWanted: boolean) => setModelWatched(id, model, isWanted)
    return <WatchButton name={`${name} ${model}`} isWatched={isOn} className="-my-1" onChange={change} />
  }
  return (
    <div className="flex flex-col gap-3 ps-6">
      {failure && (
        <p role="alert" className="text-warning">
          {describeFailure(failure, provider, t)}
        </p>
      )}
      {limits?.limits.map((limit, index) => (
        <LimitBar key={index} limit={limit} showsRest={showsRest} control={isInWorkStatus && limit.model && controlOf(limit.model)} />
      ))}
      {limits?.limits.length === 0 && (
        <p className="text-muted-foreground">{t('settings.usage.limit.none', { provider: provider.name })}</p>
      )}
    </div>
  )
}
