/*
 * Draws the cards for a skill's description, its switch for use by the user only, and its
 * instructions. It keeps no values itself: they come in through `values`, and each change goes out
 * as a partial object with just the changed field. The caller merges that into the rest and passes
 * the result back.
 */
import { type ReactNode, useId } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { joinSentences } from '../../../i18n/join-sentences'
import { ToggleSwitch } from '../../../ui/toggle-switch'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { DescriptionRow, LongText } from '../kit/fields/text-fields'

export type SkillValues = { description: string; instructions: string; disableModelInvocation: boolean }

type SkillFieldsProps = {
  /**
   * Must follow the changes reported, since the fields show what is given here and not what was
   * last typed.
   */
  values: SkillValues
  /** For each letter typed. */
  edit(changes: Partial<SkillValues>): void
  /**
   * For a choice made in one step, here the switch. A caller may treat it differently from typing,
   * or pass the same function for both, as the page of a new skill does.
   */
  choose(changes: Partial<SkillValues>): void
  /** Above the other rows about what the skill is. */
  children?: ReactNode
}

/** What the pages of a new and of a stored skill have in common. */
export function SkillFields({ values: { description, instructions, disableModelInvocation }, edit, choose, children }: SkillFieldsProps) {
  const { t } = useI18n()
  // Ties the switch to its label: `labelId` and `aria-labelledby` must be built alike, and the
  // prefix keeps the id unique in the document.
  const id = useId()
  return (
    <>
      <SettingsCard title={t('settings.skills.page.section.basic')} settingsItem="skills.basic-information">
        {children}
        <DescriptionRow
          value={description}
          placeholder={t('settings.skills.page.field.descriptionPlaceholder')}
          hint={t('settings.skills.page.field.description.hint')}
          onChange={(description) => edit({ description })}
        />
        <SettingsCardRow
          label={t('settings.skills.page.field.onlyUser')}
          labelId={`${id}onlyUser`}
          description={joinSentences([t('settings.skills.page.field.onlyUser.hint'), t('settings.skills.page.field.onlyUser.ask')])}
        >
          <ToggleSwitch
            checked={disableModelInvocation}
            aria-labelledby={`${id}onlyUser`}
            onCheckedChange={(next) => choose({ disableModelInvocation: next })}
          />
        </SettingsCardRow>
      </SettingsCard>
      <SettingsCard
        title={t('settings.skills.page.section.instructions')}
        description={t('settings.skills.page.section.instructions.hint')}
        settingsItem="skills.instructions"
      >
        <LongText
          label={t('settings.skills.page.section.instructions')}
          value={instructions}
          className="leading-relaxed"
          placeholder={t('settings.skills.page.field.instructionsPlaceholder')}
          onChange={(instructions) => edit({ instructions })}
        />
      </SettingsCard>
    </>
  )
}
