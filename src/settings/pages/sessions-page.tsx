/*
 * Builds the sessions settings page from section data and the row components below. The rows for
 * model, thinking and agent read the config store and write through changeSessionDefaults, which
 * updates that store, may apply the defaults to the session being written, and saves the change.
 * Permission mode and small model use setting hooks instead. Models are kept as "provider/model"
 * text, which two helpers take apart for the pickers and put together again.
 */
import { useId } from 'react'
import { AgentSelector } from '../../chat/pickers/agent-selector'
import { ModelSelector } from '../../chat/pickers/model-selector'
import { VariantChipSelector } from '../../chat/pickers/variant-chip-selector'
import { isPrimaryAgentMode } from '../../config/agent-labels'
import { useAgentsStore } from '../../config/catalogues/agents-store'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import { useKeshBlockedByEnterprise } from '../../config/enterprise-policy-store'
import { useCallableModelProviders } from '../../config/models/callable-providers'
import { useSafetyModeAvailability } from '../../config/models/safety-mode'
import { findProviderModel, modelThinkingVariants } from '../../config/models/provider-records'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { IconButton } from '../../ui/icon-button'
import { LinkButton } from '../../ui/link-button'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../ui/toggle-switch'
import { SettingsPageFrame } from '../kit/page-frame'
import { PreferenceCard, SettingsCardRow } from '../preferences/preference-section'
import { useSetting } from '../preferences/setting-values'
import { RetentionCard } from './retention-card'
import { changeSessionDefaults } from './session-defaults'
import { defaultsSection, helperModelsSection, sidebarSection } from './session-preferences'
import { SessionWarmingRow } from './session-warming-row'
import { useStoredSetting } from './use-stored-setting'

/**
 * Rows marked 'own' get their control from these maps by row id, so each key must equal an id in
 * its section. The sidebar card needs no map because its rows are plain switches.
 */
export function SessionsPage() {
  const { t } = useI18n()
  return (
    <SettingsPageFrame title={t('settings.page.sessions.title')} showSaveStatus>
      <PreferenceCard
        section={defaultsSection}
        own={{
          'sessions.default-model': <DefaultModelRow key="model" />,
          'sessions.default-thinking': <DefaultThinkingRow key="thinking" />,
          'sessions.default-agent': <DefaultAgentRow key="agent" />,
          'sessions.permission-default': <PermissionModeRow key="permission" />,
          'sessions.warming': <SessionWarmingRow key="warming" />,
        }}
      />
      <PreferenceCard section={helperModelsSection} own={{ 'sessions.small-model': <SmallModelRows key="small" /> }} />
      <PreferenceCard section={sidebarSection} />
      <RetentionCard />
    </SettingsPageFrame>
  )
}

/**
 * Cuts at the first slash only, so a model id may contain more of them: "a/b/c" gives provider "a"
 * and model "b/c". Text without a slash, empty text and undefined give two empty strings, which
 * the pickers get when nothing is chosen.
 */
function splitModel(text: string | undefined): { providerId: string; modelId: string } {
  // An undefined text counts as -1, the same as "no slash found". That is why the non-null
  // assertions in the next line hold.
  const split = text?.indexOf('/') ?? -1
  return split < 0 ? { providerId: '', modelId: '' } : { providerId: text!.slice(0, split), modelId: text!.slice(split + 1) }
}

/**
 * The reverse of splitModel. If either half is missing the result is empty, so a half reference
 * such as "a/" is never stored.
 */
const joinModel = (providerId: string, modelId: string) => (providerId && modelId ? `${providerId}/${modelId}` : '')

/**
 * The clear button is there only while a default model is set. It goes through the same function
 * as the picker, so both ways also reset the variant.
 */
function DefaultModelRow() {
  const { t } = useI18n()
  const model = useConfigStore((state) => state.settingsDefaultModel)
  const label = t('settings.morvalen.defaults.field.defaultModel')
  // Variants belong to a model, so a new model drops the old one. The empty string matters:
  // changeSessionDefaults skips undefined fields and would keep the old variant, whereas '' is
  // turned into undefined in the store.
  const choose = (defaultModel: string) => changeSessionDefaults({ defaultModel, defaultVariant: '' })
  return (
    <SettingsCardRow label={label} settingsItem="sessions.default-model" settings={['defaultModel']}>
      {model && <IconButton icon="close" label={t('settings.morvalen.defaults.actions.clear')} onClick={() => choose('')} />}
      <ModelSelector aria-label={label} {...splitModel(model)} onChange={(providerId, modelId) => choose(joinModel(providerId, modelId))} />
    </SettingsCardRow>
  )
}

/**
 * What can be chosen here follows from the default model in the store. As DefaultModelRow writes
 * to that same store, this row gets its new variants without any link between the two.
 */
function DefaultThinkingRow() {
  const { t } = useI18n()
  const { providerId, modelId } = splitModel(useConfigStore((state) => state.settingsDefaultModel))
  const variant = useConfigStore((state) => state.settingsDefaultVariant) ?? ''
  const providers = useConfigStore((state) => selectProvidersForDirectory(state, null))
  // An empty list mutes the row and disables the selector, as there is nothing to choose between.
  const variants = modelThinkingVariants(findProviderModel(providers, providerId, modelId))
  const label = t('settings.morvalen.defaults.field.defaultThinking')
  return (
    <SettingsCardRow label={label} settingsItem="sessions.default-thinking" settings={['defaultVariant']} isMuted={variants.length === 0}>
      <VariantChipSelector
        aria-label={label}
        value={variant}
        options={variants}
        disabled={variants.length === 0}
        onChange={(defaultVariant) => changeSessionDefaults({ defaultVariant })}
      />
    </SettingsCardRow>
  )
}

/**
 * Offers only agents whose mode passes isPrimaryAgentMode. The store holds undefined when no
 * default is set, which becomes an empty name for the selector.
 */
function DefaultAgentRow() {
  const { t } = useI18n()
  const agent = useConfigStore((state) => state.settingsDefaultAgent) ?? ''
  const label = t('settings.morvalen.defaults.field.defaultAgent')
  return (
    <SettingsCardRow label={label} settingsItem="sessions.default-agent" settings={['defaultAgent']}>
      <AgentSelector
        aria-label={label}
        agentName={agent}
        filter={({ mode }) => isPrimaryAgentMode(mode)}
        onChange={(defaultAgent) => changeSessionDefaults({ defaultAgent })}
      />
    </SettingsCardRow>
  )
}

/**
 * Shows the mode that is in effect, which can differ from the stored one. With 'safety' stored and
 * no safety mode available, the row shows and explains 'ask'. The stored value is left alone, so
 * 'safety' shows again as soon as it is available.
 */
function PermissionModeRow() {
  const { t } = useI18n()
  // 'ask' also stands in while the setting has no value.
  const [stored = 'ask', change] = useSetting('permissionDefaultMode')
  const { available, openSettings } = useSafetyModeAvailability()
  // Under such a block the link that offers to set up the safety mode is left out.
  const isBlocked = useKeshBlockedByEnterprise()
  // Without the small model that judges them, every request is asked for.
  const mode = stored === 'safety' && !available ? 'ask' : stored
  // Has to agree with the fallback above: 'safety' is missing from the options in exactly the case
  // where mode can't be 'safety', so the selected value is always one of them.
  const modes = available ? (['ask', 'safety', 'auto'] as const) : (['ask', 'auto'] as const)
  const label = t('settings.sessions.permissions.defaultMode')
  return (
    <SettingsCardRow
      label={label}
      description={`${t(`settings.sessions.permissions.explain.${mode}`)} ${t('settings.sessions.permissions.defaultModeInfo')}`}
      settingsItem="sessions.permission-default"
      settings={['permissionDefaultMode']}
    >
      <SettingsSegmentedControl
        aria-label={label}
        value={mode}
        options={modes.map((value) => ({ value, label: t(`settings.sessions.permissions.mode.${value}`) }))}
        onChange={change}
      />
      <span className="flex basis-full flex-wrap justify-end gap-x-4 gap-y-1 text-meta">
        {!available && !isBlocked && <LinkButton onClick={openSettings}>{t('settings.routing.offerSafety')}</LinkButton>}
        <LinkButton onClick={openAgentRules}>{t('settings.sessions.permissions.agentPermissionsLink')}</LinkButton>
      </span>
    </SettingsCardRow>
  )
}

/** Those of the agent that new sessions begin with. */
function openAgentRules(): void {
  // Read at the moment of the click, without subscribing. The default agent comes first, then the
  // current one, then null; an empty name is passed over just like a missing one.
  const { settingsDefaultAgent, currentAgentName } = useConfigStore.getState()
  // The agent is selected before the jump is requested, so that the permissions shown are those of
  // this agent.
  useAgentsStore.getState().setSelectedAgent(settingsDefaultAgent || currentAgentName || null)
  useUIStore.getState().requestSettingsJump('agents', 'agents.permissions')
}

/**
 * The first setting has three states here. Undefined means not known yet: the switch looks on but
 * is locked, and the picker is hidden. Only a definite false brings up the second row.
 */
function SmallModelRows() {
  const { t } = useI18n()
  const labelId = useId()
  const [isAutomatic, setAutomatic] = useStoredSetting('smallModelUseDefault')
  // Switching back to automatic does not touch this value, so an earlier choice is there again
  // when the user turns automatic off.
  const [model, setModel] = useStoredSetting('smallModelOverride')
  // The argument is true only while the picker is shown, the one place that uses this list.
  const callableProviders = useCallableModelProviders(isAutomatic === false)
  const label = t('settings.morvalen.defaults.smallModel.title')
  return (
    <>
      <SettingsCardRow
        label={t('settings.morvalen.defaults.smallModel.useDefault')}
        description={t('settings.morvalen.defaults.smallModel.description')}
        labelId={labelId}
        settingsItem="sessions.small-model"
        settings={['smallModelUseDefault', 'smallModelOverride']}
      >
        <ToggleSwitch aria-labelledby={labelId} checked={isAutomatic !== false} disabled={isAutomatic === undefined} onCheckedChange={setAutomatic} />
      </SettingsCardRow>
      {isAutomatic === false && (
        <SettingsCardRow label={label}>
          <ModelSelector
            aria-label={label}
            {...splitModel(model)}
            providerIds={callableProviders}
            onChange={(providerId, modelId) => setModel(joinModel(providerId, modelId))}
          />
        </SettingsCardRow>
      )}
    </>
  )
}
