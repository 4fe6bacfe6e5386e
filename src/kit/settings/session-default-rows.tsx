import { AgentSelector } from '../pickers/agents/agent-selector'
import { VariantChipSelector } from '../pickers/variant-chip-selector'
import { isPrimaryAgentMode } from '../../config/agent-labels'
import { useI18n } from '../../i18n/i18n-provider'
import { parseModelReference } from '../../runtime/opencode/model-reference'
import { ModelField } from './model-field'
import { SettingsCardRow } from './settings-card'
import { useThinkingVariants } from './thinking-variant-select'

// What new sessions begin with: everywhere, or in one project.

/** Empty texts: OpenCode's own. */
export type SessionDefaults = { defaultModel: string; defaultVariant: string; defaultAgent: string }

type RowProps = {
  defaults: SessionDefaults
  onChange(change: Partial<SessionDefaults>): void
  /** The project's; left out: they are settings for every project. */
  directory?: string
}

const place = (name: keyof SessionDefaults, id: string, directory?: string) => {
  return directory ? { settingsItem: `projects.${id}` } : { settingsItem: `sessions.${id}`, settings: [name] }
}

export function DefaultModelRow({ defaults, onChange, directory }: RowProps) {
  const { t } = useI18n()
  const label = t('settings.morvalen.defaults.field.defaultModel')
  return (
    <SettingsCardRow label={label} {...place('defaultModel', 'default-model', directory)}>
      <ModelField
        label={label}
        model={defaults.defaultModel}
        clearLabel={t('settings.morvalen.defaults.actions.clear')}
        directory={directory}
        offersAuto
        onChange={(defaultModel) => onChange({ defaultModel, defaultVariant: '' })}
      />
    </SettingsCardRow>
  )
}

export function DefaultThinkingRow({ defaults, onChange, directory }: RowProps) {
  const { t } = useI18n()
  const variants = useThinkingVariants(parseModelReference(defaults.defaultModel), directory)
  const label = t('settings.morvalen.defaults.field.defaultThinking')
  return (
    <SettingsCardRow label={label} isMuted={variants.length === 0} {...place('defaultVariant', 'default-thinking', directory)}>
      <VariantChipSelector
        aria-label={label}
        value={defaults.defaultVariant}
        options={variants}
        disabled={variants.length === 0}
        onChange={(defaultVariant) => onChange({ defaultVariant })}
      />
    </SettingsCardRow>
  )
}

export function DefaultAgentRow({ defaults, onChange, directory }: RowProps) {
  const { t } = useI18n()
  const label = t('settings.morvalen.defaults.field.defaultAgent')
  return (
    <SettingsCardRow label={label} {...place('defaultAgent', 'default-agent', directory)}>
      <AgentSelector
        aria-label={label}
        agentName={defaults.defaultAgent}
        directory={directory}
        filter={({ mode }) => isPrimaryAgentMode(mode)}
        onChange={(defaultAgent) => onChange({ defaultAgent })}
      />
    </SettingsCardRow>
  )
}
