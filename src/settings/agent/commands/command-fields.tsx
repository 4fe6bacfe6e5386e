/*
 * Draws the cards of fields that the pages of a new and of a stored command share: what the
 * command is, its template, and how it runs. It holds no values of its own. They come in through
 * `values`, and a change goes back out as an object with just the field that changed, for the
 * caller to merge. Texts report through `edit`, while agent, model and subagent report through
 * `choose`, so a caller can treat typing and a finished choice differently.
 */
import { type ReactNode, useId } from 'react'
import { AgentSelector } from '../../../kit/pickers/agents/agent-selector'
import { useI18n } from '../../../i18n/i18n-provider'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { ModelRows } from '../kit/fields/model-rows'
import { DescriptionRow, LongText } from '../kit/fields/text-fields'
import type { CommandValues } from './command-values'

type CommandFieldsProps = {
  values: CommandValues
  /**
   * The agent and model pickers get it, so what they offer can fit the place the command belongs
   * to.
   */
  directory: string | null
  /** For each letter typed. */
  edit(changes: Partial<CommandValues>): void
  /**
   * For a choice that is complete at once: an agent, a model or the subagent switch.
   */
  choose(changes: Partial<CommandValues>): void
  /** Above the other rows about what the command is. */
  children?: ReactNode
}

/**
 * Pairs of a sign as it is typed into a template and the key of the text that explains it. The
 * sign is also the React key of its list entry, so two pairs can't share one.
 */
const hints = [
  ['$ARGUMENTS', 'settings.commands.page.templateHint.userInput'],
  ['!`git diff`', 'settings.commands.page.templateHint.shellOutput'],
  ['@README.md', 'settings.commands.page.templateHint.fileContents'],
] as const

/** What the pages of a new and of a stored command have in common. */
export function CommandFields({ values, directory, edit, choose, children }: CommandFieldsProps) {
  const { t } = useI18n()
  // Keeps the label's id unique in the document. The row and the switch have to build it in the
  // same way, or the switch loses its accessible name.
  const id = useId()
  return (
    <>
      <SettingsCard title={t('settings.commands.page.section.identity')}>
        {children}
        <DescriptionRow
          value={values.description}
          placeholder={t('settings.commands.page.field.descriptionPlaceholder')}
          settingsItem="commands.description"
          onChange={(description) => edit({ description })}
        />
      </SettingsCard>
      <SettingsCard
        title={t('settings.commands.page.section.template')}
        description={t('settings.commands.page.section.template.hint')}
        settingsItem="commands.template"
      >
        <LongText
          label={t('settings.commands.page.section.template')}
          value={values.template}
          className="font-mono text-code"
          placeholder={t('settings.commands.page.field.templatePlaceholder')}
          onChange={(template) => edit({ template })}
        />
        <ul className="flex flex-wrap gap-x-5 gap-y-1 px-3.5 py-2.5 text-meta text-muted-foreground">
          {hints.map(([sign, text]) => (
            <li key={sign}>
              <code dir="ltr" className="text-foreground">
                {sign}
              </code>{' '}
              {t(text)}
            </li>
          ))}
        </ul>
      </SettingsCard>
      <SettingsCard title={t('settings.commands.page.section.executionContext')}>
        <SettingsCardRow
          label={t('settings.commands.page.field.overrideAgent')}
          description={t('settings.commands.page.field.overrideAgent.hint')}
          settingsItem="commands.agent"
        >
          <AgentSelector
            aria-label={t('settings.commands.page.field.overrideAgent')}
            agentName={values.agent}
            directory={directory}
            onChange={(agent) => choose({ agent })}
          />
        </SettingsCardRow>
        <ModelRows model={values.model} directory={directory} settingsItem="commands.model" onChange={(model) => choose({ model })} />
        <SettingsCardRow
          label={t('settings.commands.page.field.subagent')}
          description={t('settings.commands.page.field.subagentTooltip')}
          labelId={`${id}subagent`}
          settingsItem="commands.subagent"
        >
          <ToggleSwitch checked={values.subagent} aria-labelledby={`${id}subagent`} onCheckedChange={(subagent) => choose({ subagent })} />
        </SettingsCardRow>
      </SettingsCard>
    </>
  )
}
