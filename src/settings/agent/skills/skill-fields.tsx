import { type ReactNode, useId } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { Textarea } from '../../../ui/textarea'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCard, SettingsCardRow } from '../../preferences/preference-section'

export type SkillValues = { description: string; instructions: string; disableModelInvocation: boolean }

type SkillFieldsProps = {
  values: SkillValues
  /** For each letter typed. */
  edit(changes: Partial<SkillValues>): void
  choose(changes: Partial<SkillValues>): void
  /** Above the other rows about what the skill is. */
  children?: ReactNode
}

/** What the pages of a new and of a stored skill have in common. */
export function SkillFields({ values: { description, instructions, disableModelInvocation }, edit, choose, children }: SkillFieldsProps) {
  const { t } = useI18n()
  const id = useId()
  return (
    <>
      <SettingsCard title={t('settings.skills.page.section.basic')} settingsItem="skills.basic-information">
        {children}
        <SettingsCardRow
          label={t('settings.common.field.description')}
          labelId={`${id}description`}
          description={t('settings.skills.page.field.description.hint')}
          footer={
            <Textarea
              value={description}
              rows={2}
              className="min-h-12"
              aria-labelledby={`${id}description`}
              placeholder={t('settings.skills.page.field.descriptionPlaceholder')}
              onChange={(event) => edit({ description: event.target.value })}
            />
          }
        />
        <SettingsCardRow
          label={t('settings.skills.page.field.onlyUser')}
          labelId={`${id}onlyUser`}
          description={t('settings.skills.page.field.onlyUser.hint')}
        >
          <ToggleSwitch
            checked={disableModelInvocation}
            aria-labelledby={`${id}onlyUser`}
            onCheckedChange={(next) => choose({ disableModelInvocation: next })}
          />
        </SettingsCardRow>
      </SettingsCard>
      <SettingsCard title={t('settings.skills.page.section.instructions')} description={t('settings.skills.page.section.instructions.hint')} settingsItem="skills.instructions">
        <Textarea
          value={instructions}
          rows={12}
          outerClassName="rounded-lg border-transparent"
          className="max-h-[60vh] px-3.5 pt-2.5 leading-relaxed field-sizing-content"
          aria-label={t('settings.skills.page.section.instructions')}
          placeholder={t('settings.skills.page.field.instructionsPlaceholder')}
          onChange={(event) => edit({ instructions: event.target.value })}
        />
      </SettingsCard>
    </>
  )
}
