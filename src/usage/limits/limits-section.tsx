/*
 * Shows the limits of the watched providers as a section of the chat's work status. LimitsSection
 * gets the list of providers and picks those to show; Limits decides which of them are asked and
 * lays out the heading and a Provider for each. All figures come from useLimitsStore, which the
 * settings page shares, so a reading made in one place shows in the other.
 */
import { useEffect } from 'react'
import { formatMessageTime } from '../../i18n/message-time'
import {
  CollapsibleWorkStatusSection,
  type Tone,
  useIsSectionOpen,
  WorkStatusNote,
  WorkStatusRow,
  WorkStatusText,
} from '../../kit/panels/panel-parts'
import { useConfigStore } from '../../config/config-store'
import type { LimitProvider, ProviderLimit } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { useSetting } from '../../kit/preferences/setting-values'
import type { WorkStatusPart } from '../../shell/chat/work-status-parts'
import { useUIStore } from '../../shell/ui-store'
import { StatusBadge } from '../../ui/badges'
import { IconButton } from '../../ui/icon-button'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { describeFailure } from './describe-failure'
import { useLimitName, useLimitReset, useLimitValue } from './limit-texts'
import { isModelWatched, isWatched, listLimitProviders, refreshLimits, useFreshLimits, useLimitsStore } from './limits-store'
import { limitProviderOf, modelProviderOf } from './model-provider'
import { usageLevel } from './usage-level'

const sectionId = 'usage'
/**
 * Typed by the result of usageLevel, so a new level without a tone doesn't compile.
 */
const tones: Record<ReturnType<typeof usageLevel>, Tone> = { safe: 'default', warn: 'warning', critical: 'error' }

/** Milliseconds after which a list that could not be read is asked for again. */
const retryTime = 10_000

/** The limits of those providers that the user has a key or sign-in for, and wants to see here. */
function LimitsSection() {
  const providers = useLimitsStore((state) => state.providers)
  const watched = useLimitsStore((state) => state.watched)
  const isListed = providers !== null
  // Asks at once and then at each retry until there is a list. Having one stops the timer; a
  // runtime reset sets the list back to null and so starts it again.
  useEffect(() => {
    if (isListed) return undefined
    void listLimitProviders()
    const timer = setInterval(() => void listLimitProviders(), retryTime)
    return () => clearInterval(timer)
  }, [isListed])
  // A provider needs both a source and the user's wish. While no choice has been stored, isWatched
  // lets all of them through.
  const shown = providers?.filter(({ id, source }) => source !== null && isWatched({ watched }, id)) ?? []
  // With nothing to show, Limits isn't mounted, so its timer for fresh readings doesn't run
  // either.
  return shown.length > 0 && <Limits providers={shown} />
}

export const limitsSection: WorkStatusPart = { labelKey: 'chat.workStatus.section.usage', View: LimitsSection }

/** While it is closed, only the provider of the chosen model is asked: its heading tells of that one. */
function Limits({ providers }: { providers: readonly LimitProvider[] }) {
  const { t } = useI18n()
  const isOpen = useIsSectionOpen(sectionId, false)
  // The chosen provider is one of models, and limits may go by another id: "anthropic" becomes
  // "claude" before it is compared with the ids here.
  const chosenId = useConfigStore((state) => limitProviderOf(state.currentProviderId))
  const [display = 'usage'] = useSetting('usageDisplayMode')
  const showsRest = display === 'remaining'
  const ids = providers.map(({ id }) => id)
  // Opening the section widens this from at most one id to all of them, and useFreshLimits then
  // reads at once. A provider whose last reading began less than a minute ago is skipped.
  const asked = isOpen ? ids : ids.filter((id) => id === chosenId)
  useFreshLimits(asked)
  const isLoading = useLimitsStore((state) => ids.some((id) => state.entries[id]?.isLoading))
  // Unlike the timed readings, a click asks for all shown providers and passes over the one-minute
  // rule.
  const refreshButton = (
    <IconButton
      icon="refresh"
      label={t('chat.workStatus.usage.refresh')}
      className="size-6 pointer-coarse:size-touch"
      iconClassName={isLoading ? 'size-3.5 animate-spin' : 'size-3.5'}
      aria-disabled={isLoading}
      onClick={() => void refreshLimits(ids, true)}
    />
  )
  return (
    <CollapsibleWorkStatusSection
      id={sectionId}
      icon="timer"
      title={t('chat.workStatus.section.usage')}
      summary={!isOpen && ids.includes(chosenId) && <Summary providerId={chosenId} showsRest={showsRest} />}
      control={isOpen && refreshButton}
    >
      {providers.map((provider) => (
        <Provider key={provider.id} provider={provider} showsRest={showsRest} />
      ))}
      <div className="px-2 py-1 text-meta">
        <LinkButton isAlone onClick={() => useUIStore.getState().requestSettingsJump('usage')}>
          {t('chat.workStatus.usage.setUp')}
        </LinkButton>
      </div>
    </CollapsibleWorkStatusSection>
  )
}

/** The limit that is nearest, as far as it has been read. */
function Summary({ providerId, showsRest }: { providerId: string; showsRest: boolean }) {
  // The empty array is added outside the selector. Made inside, it would be a new value on each
  // call and look like a change of the store.
  const limits = useLimitsStore((state) => state.entries[providerId]?.limits?.limits) ?? []
  // Limits of a single model are left out. An unknown percentage sorts as -1, behind a real 0:
  // null, 40 and 85 give 85. toSorted works on a copy, so the order in the store stays as it is.
  const limit = limits
    .filter(({ model }) => model === null)
    .toSorted((one, other) => (other.usedPercent ?? -1) - (one.usedPercent ?? -1))[0]
  return (
    limit && (
      <span className="flex gap-1.5">
        <LimitName limit={limit} />
        <LimitValue limit={limit} showsRest={showsRest} />
      </span>
    )
  )
}

/**
 * A component of its own, because Summary may have no limit, and a hook can't be called behind
 * that condition.
 */
function LimitName({ limit }: { limit: ProviderLimit }) {
  return <span className="truncate">{useLimitName(limit)}</span>
}

function Provider({ provider, showsRest }: { provider: LimitProvider; showsRest: boolean }) {
  const { t } = useI18n()
  // A provider that has never been asked has no entry; the empty object then leaves all three
  // undefined.
  const { limits, failure, isLoading } = useLimitsStore((state) => state.entries[provider.id]) ?? {}
  const watchedModels = useLimitsStore((state) => state.watchedModels)
  const clock = useUIStore((state) => state.timeFormatPreference)
  // Limits without a model are shown regardless of the choice of models. The result is undefined
  // until a first reading succeeds.
  const shown = limits?.limits.filter(({ model }) => model === null || isModelWatched({ watchedModels }, provider.id, model))
  // After a failure the earlier figures stay, and the note adds the time they were fetched. The
  // note about no limits goes by the full list, not the filtered one, so hiding every model
  // doesn't bring it up.
  return (
    <div role="group" aria-label={provider.name} className="not-first:mt-1.5">
      <WorkStatusRow
        leading={<ProviderLogo providerId={modelProviderOf(provider.id)} alt="" className="size-3.5" />}
        label={<bdi className="font-medium">{provider.name}</bdi>}
        value={
          limits?.plan ? (
            <StatusBadge>
              <bdi>{limits.plan}</bdi>
            </StatusBadge>
          ) : (
            isLoading && !limits && <Spinner className="size-3.5" />
          )
        }
      />
      {failure && (
        <WorkStatusNote>
          {describeFailure(failure, provider, t)}
          {limits && ` ${t('settings.usage.asOf', { time: formatMessageTime(limits.fetchedAt, clock) })}`}
        </WorkStatusNote>
      )}
      {shown?.map((limit, index) => (
        <LimitRow key={index} limit={limit} showsRest={showsRest} />
      ))}
      {limits?.limits.length === 0 && <WorkStatusNote>{t('settings.usage.limit.none', { provider: provider.name })}</WorkStatusNote>}
    </div>
  )
}

function LimitRow({ limit, showsRest }: { limit: ProviderLimit; showsRest: boolean }) {
  const reset = useLimitReset(limit)
  return (
    <>
      <WorkStatusRow isMuted label={useLimitName(limit)} value={<LimitValue limit={limit} showsRest={showsRest} />} />
      {reset && <WorkStatusNote>{reset}</WorkStatusNote>}
    </>
  )
}

/**
 * The tone follows the used percentage in both displays, so 5 percent left looks as urgent as 95
 * percent used.
 */
function LimitValue({ limit, showsRest }: { limit: ProviderLimit; showsRest: boolean }) {
  return <WorkStatusText tone={tones[usageLevel(limit.usedPercent)]}>{useLimitValue(limit, showsRest)}</WorkStatusText>
}
