/*
 * Draws the settings page for what new sessions begin with, which helper models are used, and how
 * the sidebar, worktrees and old sessions are handled. The page hands cards a section and, where a
 * setting needs a special control, an `own` map from the setting's id to a finished row. The
 * model, thinking and agent rows share one set of values from the config store and one change
 * handler. The rows defined here instead read and write their own settings through useSetting, and
 * what they offer depends on hooks that tell whether the safety mode is available and which
 * providers can be called.
 */
import { useId } from 'react'
import { PermissionModeIcon } from '../../../chat/composer/footer/permission-mode-icon'
import { useAgentsStore } from '../../../config/catalogues/agents-store'
import { useConfigStore } from '../../../config/config-store'
import { canAnswerInForm, useCallableModelProviders } from '../../../config/models/callable-providers'
import { useSafetyModeAvailability } from '../../../config/models/safety-mode'
import type { PermissionMode } from '../../../contract/permissions'
import { useI18n } from '../../../i18n/i18n-provider'
import { joinSentences } from '../../../i18n/join-sentences'
import { useUIStore } from '../../../shell/ui-store'
import { LinkButton } from '../../../ui/link-button'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { sourceNames } from '../../agent/routing/classifier-card'
import { ModelField } from '../../../kit/settings/model-field'
import { SettingsPageFrame } from '../../../kit/settings/page-frame'
import { DefaultAgentRow, DefaultModelRow, DefaultThinkingRow } from '../../../kit/settings/session-default-rows'
import { SettingsCardRow } from '../../../kit/settings/settings-card'
import { useDefaultsSummary } from '../../../kit/settings/use-defaults-summary'
import { PreferenceCard } from '../../../kit/preferences/preference-card'
import { useSetting } from '../../../kit/preferences/setting-values'
import { RetentionCard } from './retention-card'
import { changeSessionDefaults } from './session-defaults'
import { defaultsSection, helperModelsSection, sidebarSection, worktreesSection } from './session-preferences'
import { SessionWarmingRow } from './session-warming-row'

export function SessionsPage() {
  const { t } = useI18n()
  // An unset default becomes an empty string here and in the next two lines, so the rows below get
  // strings and don't have to deal with undefined.
  const defaultModel = useConfigStore((state) => state.settingsDefaultModel) ?? ''
  const defaultVariant = useConfigStore((state) => state.settingsDefaultVariant) ?? ''
  const defaultAgent = useConfigStore((state) => state.settingsDefaultAgent) ?? ''
  // The three default rows get the same object, so each one sees the other two values as well, and
  // all of them report changes to the same function.
  const given = { defaults: { defaultModel, defaultVariant, defaultAgent }, onChange: changeSessionDefaults }
  return (
    <SettingsPageFrame title={t('settings.page.sessions.title')} description={t('settings.page.sessions.description')} showSaveStatus>
      <PreferenceCard
        section={defaultsSection}
        description={useDefaultsSummary()}
        own={{
          'sessions.default-model': <DefaultModelRow key="model" {...given} />,
          'sessions.default-thinking': <DefaultThinkingRow key="thinking" {...given} />,
          'sessions.default-agent': <DefaultAgentRow key="agent" {...given} />,
          'sessions.permission-default': <PermissionModeRow key="permission" />,
          'sessions.warming': <SessionWarmingRow key="warming" />,
        }}
      />
      <PreferenceCard
        section={helperModelsSection}
        own={{
          'sessions.small-model': <SmallModelRows key="small" />,
          'sessions.walkthrough-model': <WalkthroughModelRow key="walkthrough" />,
        }}
      />
      <PreferenceCard section={sidebarSection} />
      <PreferenceCard section={worktreesSection} />
      <RetentionCard />
    </SettingsPageFrame>
  )
}

/**
 * Shows the mode in effect, which can differ from the stored one. With 'safety' stored but not
 * available, the control shows 'ask' while the setting itself is left alone. Once the mode is
 * available again, 'safety' shows up as chosen without the user doing anything.
 */
function PermissionModeRow() {
  const { t } = useI18n()
  const [stored = 'ask', change] = useSetting('permissionDefaultMode')
  const { available, source, openSettings } = useSafetyModeAvailability()
  // Without the small model that judges them, every request is asked for.
  const mode = stored === 'safety' && !available ? 'ask' : stored
  // 'safety' is left out on the same condition that turns it into 'ask' above. Keep the two in
  // step, or the control could be given a value that has no option.
  const modes = available ? (['ask', 'safety', 'auto'] as const) : (['ask', 'auto'] as const)
  const label = t('settings.sessions.permissions.defaultMode')
  // A provider is named only in safety mode and only if the source has an entry in sourceNames.
  // The entry is a translation key and goes through t() below. Otherwise judge is falsy and the
  // general explanation of the mode is used.
  const judge = mode === 'safety' && source && sourceNames[source]
  const explanation = judge
    ? t('settings.sessions.permissions.explain.safetyVia', { provider: t(judge) })
    : t(`settings.sessions.permissions.explain.${mode}`)
  // At most one of the first two links shows: mode can only be 'safety' while it is available, and
  // the offer appears only while it isn't. Both lead to the same place. The link to the agent's
  // rules is there in either case.
  return (
    <SettingsCardRow
      label={label}
      description={joinSentences([explanation, t('settings.sessions.permissions.defaultModeInfo')])}
      settingsItem="sessions.permission-default"
      settings={['permissionDefaultMode']}
    >
      <SettingsSegmentedControl
        aria-label={label}
        value={mode}
        options={modes.map((value) => ({
          value,
          label: <PermissionModeName mode={value} />,
          tooltip: t(`settings.sessions.permissions.explain.${value}`),
        }))}
        onChange={change}
      />
      <span className="flex basis-full flex-wrap justify-end gap-x-4 gap-y-1 text-meta">
        {!available && (
          <LinkButton isAlone onClick={openSettings}>
            {t('settings.routing.offerSafety')}
          </LinkButton>
        )}
        {mode === 'safety' && (
          <LinkButton isAlone onClick={openSettings}>
            {t('settings.sessions.permissions.judgeLink')}
          </LinkButton>
        )}
        <LinkButton isAlone onClick={openAgentRules}>
          {t('settings.sessions.permissions.agentPermissionsLink')}
        </LinkButton>
      </span>
    </SettingsCardRow>
  )
}

/**
 * Labels one option of the control, so it gets that option's mode and not the one that is chosen.
 */
function PermissionModeName({ mode }: { mode: PermissionMode }) {
  const { t } = useI18n()
  return (
    <>
      <PermissionModeIcon mode={mode} />
      {t(`settings.sessions.permissions.mode.${mode}`)}
    </>
  )
}

/** The rules of the agent that new sessions begin with. */
function openAgentRules(): void {
  // Read with getState because this runs on a click, outside of rendering, where hooks can't be
  // called.
  const { settingsDefaultAgent, currentAgentName } = useConfigStore.getState()
  // The default agent from the settings comes first, then the current one, then null for no
  // selection. With a default of '' and a current agent 'build', 'build' is selected: `||` skips
  // the empty string, which `??` would keep. The selection is made before the jump, so that it is
  // in place when the agents page is asked for.
  useAgentsStore.getState().setSelectedAgent(settingsDefaultAgent || currentAgentName || null)
  useUIStore.getState().requestSettingsJump('agents', 'agents.permissions')
}

/**
 * The switch knows three states. While isAutomatic is undefined, it looks switched on but is
 * disabled, so nobody can change a value that isn't known yet. With true it is on and can be used.
 * Only an explicit false brings up the second row with the model field.
 */
function SmallModelRows() {
  const { t } = useI18n()
  const labelId = useId()
  const [isAutomatic, setAutomatic] = useSetting('smallModelUseDefault')
  // The chosen model is a setting apart from the switch. Going back to automatic hides the field,
  // but nothing here clears the override.
  const [model = '', setModel] = useSetting('smallModelOverride')
  // The argument is true just when the model field is shown. The call itself has to stay outside
  // of that condition, because hooks must run in the same order on each render.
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
        <ToggleSwitch
          aria-labelledby={labelId}
          checked={isAutomatic !== false}
          disabled={isAutomatic === undefined}
          onCheckedChange={setAutomatic}
        />
      </SettingsCardRow>
      {isAutomatic === false && (
        <SettingsCardRow label={label}>
          <ModelField label={label} model={model} providerIds={callableProviders} onChange={setModel} />
        </SettingsCardRow>
      )}
    </>
  )
}

/**
 * There is no switch as for the small model: an unset override reaches the field as an empty
 * string, and clearLabel gives the field a text for taking a choice back. canAnswerInForm goes
 * along as a further condition on what is offered, which the small model's field doesn't have.
 */
function WalkthroughModelRow() {
  const { t } = useI18n()
  const [model = '', setModel] = useSetting('walkthroughModelOverride')
  const callableProviders = useCallableModelProviders()
  const label = t('settings.morvalen.defaults.walkthroughModel.title')
  return (
    <SettingsCardRow
      label={label}
      description={t('settings.morvalen.defaults.walkthroughModel.description')}
      settingsItem="sessions.walkthrough-model"
      settings={['walkthroughModelOverride']}
    >
      <ModelField
        label={label}
        model={model}
        clearLabel={t('settings.morvalen.defaults.actions.clear')}
        providerIds={callableProviders}
        isOffered={canAnswerInForm}
        onChange={setModel}
      />
    </SettingsCardRow>
  )
}
