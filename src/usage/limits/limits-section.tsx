import { useEffect } from 'react'
import { CollapsibleWorkStatusSection, type Tone, WorkStatusNote, WorkStatusRow, WorkStatusText } from '../../chat/work-status/panel-parts'
import { useConfigStore } from '../../config/config-store'
import type { LimitProvider, ProviderLimit } from '../../contract/usage'
import { useI18n } from '../../i18n/i18n-provider'
import { useStoredSetting } from '../../settings/pages/use-stored-setting'
import { ProviderLogo } from '../../ui/icons/provider-logo'
import { describeFailure } from './describe-failure'
import { useLimitName, useLimitReset, useLimitValue } from './limit-texts'
import { listLimitProviders, useFreshLimits, useLimitsStore } from './limits-store'
import { modelProviderOf } from './model-provider'
import { usageLevel } from './usage-level'

const tones: Record<ReturnType<typeof usageLevel>, Tone> = { safe: 'default', warn: 'warning', critical: 'error' }

/** The limits of those providers that the user has a key or sign-in for. They are asked only while the section is open. */
export function LimitsSection() {
  const { t } = useI18n()
  const providers = useLimitsStore((state) => state.providers)
  const [display = 'usage'] = useStoredSetting('usageDisplayMode')
  useEffect(() => {
    if (!useLimitsStore.getState().providers) void listLimitProviders()
  }, [])
  const asked = providers?.filter(({ source }) => source !== null) ?? []
  if (asked.length === 0) return null
  const showsRest = display === 'remaining'
  return (
    <CollapsibleWorkStatusSection id="usage" title={t('chat.workStatus.section.usage')} summary={<Summary showsRest={showsRest} />}>
      <Providers providers={asked} showsRest={showsRest} />
    </CollapsibleWorkStatusSection>
  )
}

/** The limit that the chosen model reaches first, as far as it has been read. */
function Summary({ showsRest }: { showsRest: boolean }) {
  const providerId = useConfigStore((state) => state.currentProviderId)
  const providers = useLimitsStore((state) => state.providers)
  const entries = useLimitsStore((state) => state.entries)
  const provider = providers?.find(({ id }) => id === providerId || modelProviderOf(id) === providerId)
  const limits = (provider && entries[provider.id]?.limits?.limits) ?? []
  const limit = limits.filter(({ model }) => model === null).toSorted((one, other) => (one.seconds ?? Infinity) - (other.seconds ?? Infinity))[0]
  return limit && <LimitValue limit={limit} showsRest={showsRest} />
}

function Providers({ providers, showsRest }: { providers: readonly LimitProvider[]; showsRest: boolean }) {
  const { t } = useI18n()
  const entries = useLimitsStore((state) => state.entries)
  useFreshLimits()
  return providers.map((provider) => {
    const { limits = null, failure = null } = entries[provider.id] ?? {}
    return (
      <div key={provider.id}>
        <WorkStatusRow leading={<ProviderLogo providerId={modelProviderOf(provider.id)} alt="" className="size-3.5" />} label={provider.name} />
        {failure && <WorkStatusNote>{describeFailure(failure, provider, t)}</WorkStatusNote>}
        {limits?.limits.map((limit, index) => <LimitRow key={index} limit={limit} showsRest={showsRest} />)}
      </div>
    )
  })
}

function LimitRow({ limit, showsRest }: { limit: ProviderLimit; showsRest: boolean }) {
  return <WorkStatusRow isMuted label={useLimitName(limit)} value={<LimitValue limit={limit} showsRest={showsRest} />} tooltip={useLimitReset(limit)} />
}

function LimitValue({ limit, showsRest }: { limit: ProviderLimit; showsRest: boolean }) {
  return <WorkStatusText tone={tones[usageLevel(limit.usedPercent)]}>{useLimitValue(limit, showsRest)}</WorkStatusText>
}
