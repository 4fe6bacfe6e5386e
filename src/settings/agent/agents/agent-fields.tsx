/*
 * Draws the rows with which an agent is edited, without holding any of the values. They come in as
 * `values`, and a change goes back to the caller as a partial `AgentValues` holding just the field
 * that changed. Two callbacks take these changes, so the caller can treat text in the making
 * differently from a finished choice. `ModelCard` gets the same props and decides between the two
 * for its numbers.
 */
import { type ReactNode, useId } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { NumberInput } from '../../../ui/number-input'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { ModelRows } from '../kit/fields/model-rows'
import { DescriptionRow, LongText } from '../kit/fields/text-fields'
import type { AgentValues } from './agent-values'

/**
 * The caller owns the values and has to pass the changed ones back in, as nothing is kept here
 * between renders.
 */
type AgentFieldsProps = {
  values: AgentValues
  /**
   * Null when no project directory applies. Here it is handed on to the model rows only.
   */
  directory: string | null
  /** For each letter typed. */
  edit(changes: Partial<AgentValues>): void
  /**
   * For a change that is complete at once, such as a mode, a switch or a model. The page of a new
   * agent passes one function for both callbacks.
   */
  choose(changes: Partial<AgentValues>): void
  /** Above the other rows about who the agent is. */
  children?: ReactNode
}

/**
 * The order is that of the segments on screen. Each value is also the end of a translation key, so
 * a further mode needs a label, `settings.agents.page.mode.<mode>`, and a hint, the same key with
 * `.hint`.
 */
const modes = ['all', 'primary', 'subagent'] as const

/** What the pages of a new and of a stored agent have in common. */
export function AgentFields({ values, directory, edit, choose, children }: AgentFieldsProps) {
  const { t } = useI18n()
  // Ties the switch to the text of its row for screen readers, and stays unique if the fields are
  // on screen twice.
  const id = useId()
  const { description, mode, hidden, system } = values
  return (
    <>
      <SettingsCard title={t('settings.agents.page.section.identity')}>
        {children}
        <DescriptionRow
          value={description}
          placeholder={t('settings.agents.page.field.descriptionPlaceholder')}
          hint={t('settings.agents.page.field.description.hint')}
          settingsItem="agents.description"
          onChange={(description) => edit({ description })}
        />
        <SettingsCardRow
          label={t('settings.agents.page.field.mode')}
          description={t(`settings.agents.page.mode.${mode}.hint`)}
          settingsItem="agents.mode"
        >
          <SettingsSegmentedControl
            aria-label={t('settings.agents.page.field.mode')}
            value={mode}
            options={modes.map((value) => ({ value, label: t(`settings.agents.page.mode.${value}`) }))}
            onChange={(next) => choose({ mode: next })}
          />
        </SettingsCardRow>
        <SettingsCardRow
          label={t('settings.agents.page.field.hidden')}
          description={t('settings.agents.page.field.hidden.hint')}
          labelId={`${id}hidden`}
        >
          <ToggleSwitch checked={hidden} aria-labelledby={`${id}hidden`} onCheckedChange={(next) => choose({ hidden: next })} />
        </SettingsCardRow>
      </SettingsCard>
      <SettingsCard
        title={t('settings.agents.page.section.prompt')}
        description={t('settings.agents.page.section.promptInfo')}
        settingsItem="agents.prompt"
      >
        <LongText
          label={t('settings.agents.page.section.prompt')}
          value={system}
          className="leading-relaxed"
          placeholder={t('settings.agents.page.field.systemPromptPlaceholder')}
          onChange={(system) => edit({ system })}
        />
      </SettingsCard>
      <ModelCard values={values} directory={directory} edit={edit} choose={choose} />
    </>
  )
}

/**
 * `sampling` is one value with two numbers, and a change replaces it whole. Each handler therefore
 * spreads the present one first: with temperature 0.7 and topP 0.9, setting topP to 0.8 passes on
 * { temperature: 0.7, topP: 0.8 }. Without the spread the temperature would be lost. A cleared
 * number becomes null, not 0, since 0 is a valid temperature, and `writeBody` leaves a null out of
 * the request. Clearing goes through `edit`, wherever the focus is.
 */
function ModelCard({ values: { model, sampling, steps }, directory, edit, choose }: AgentFieldsProps) {
  const { t } = useI18n()
  // The buttons beside a number change it at once.
  const change = (changes: Partial<AgentValues>) => (isTextEntryTarget(document.activeElement) ? edit : choose)(changes)
  // `change` looks at the focus at the moment of the call: while a text field has it, a number
  // counts as typing and goes to `edit`, otherwise to `choose`.
  return (
    <SettingsCard title={t('settings.item.model')}>
      <ModelRows model={model} directory={directory} settingsItem="agents.model" onChange={(next) => choose({ model: next })} />
      <SettingsCardRow
        label={t('settings.agents.page.field.temperature')}
        description={t('settings.agents.page.field.temperature.hint')}
        settingsItem="agents.temperature"
      >
        <NumberInput
          value={sampling.temperature}
          min={0}
          max={2}
          step={0.1}
          fallbackValue={0.5}
          aria-label={t('settings.agents.page.field.temperature')}
          onValueChange={(temperature) => change({ sampling: { ...sampling, temperature } })}
          onClear={() => edit({ sampling: { ...sampling, temperature: null } })}
        />
      </SettingsCardRow>
      <SettingsCardRow
        label={t('settings.agents.page.field.topP')}
        description={t('settings.agents.page.field.topP.hint')}
        settingsItem="agents.top-p"
      >
        <NumberInput
          value={sampling.topP}
          min={0}
          max={1}
          step={0.05}
          fallbackValue={1}
          aria-label={t('settings.agents.page.field.topP')}
          onValueChange={(topP) => change({ sampling: { ...sampling, topP } })}
          onClear={() => edit({ sampling: { ...sampling, topP: null } })}
        />
      </SettingsCardRow>
      <SettingsCardRow
        label={t('settings.agents.page.field.steps')}
        description={t('settings.agents.page.field.steps.hint')}
        settingsItem="agents.steps"
      >
        <NumberInput
          value={steps}
          min={1}
          fallbackValue={50}
          aria-label={t('settings.agents.page.field.steps')}
          onValueChange={(next) => change({ steps: next })}
          onClear={() => edit({ steps: null })}
        />
      </SettingsCardRow>
    </SettingsCard>
  )
}
