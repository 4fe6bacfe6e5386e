/*
 * Draws the text fields for a plugin's spec, its options and its program. They hold no state of
 * their own: each keystroke goes to the caller, which has to pass the new text back. Options are
 * parsed here only to see whether they are valid, and the raw text is what travels, so half-typed
 * JSON is never lost.
 */
import type { PluginDraft } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { Input } from '../../../ui/input'
import { Textarea } from '../../../ui/textarea'
import { SettingsCard, SettingsCardRow } from '../../../kit/settings/settings-card'
import { readOptions } from './plugin-drafts'

/**
 * Just the two texts, so a whole draft can be passed as well as a smaller object.
 */
type Values = Pick<PluginDraft, 'spec' | 'optionsJson'>

/** What the configuration says of a plugin. */
export function EntryFields({ values: { spec, optionsJson }, edit }: { values: Values; edit: (changes: Partial<Values>) => void }) {
  const { t } = useI18n()
  // Only undefined is an error. An empty field reads as null and keeps its normal hint; after
  // typing "{" the error stands in place of the hint until the object is complete.
  const isInvalid = readOptions(optionsJson) === undefined
  // Each handler sends only its own key, so the caller must merge it into the rest, as
  // editPluginDraft does. Replacing the values with it would lose the other text.
  return (
    <>
      <SettingsCardRow
        label={t('settings.plugins.page.field.spec')}
        description={t('settings.plugins.page.field.specInfo')}
        footer={
          <Input
            dir="ltr"
            aria-label={t('settings.plugins.page.field.spec')}
            placeholder={t('settings.plugins.page.field.spec.placeholder')}
            value={spec}
            className="font-mono text-code"
            onChange={(event) => edit({ spec: event.target.value })}
          />
        }
      />
      <SettingsCardRow
        label={t('settings.plugins.page.field.options')}
        description={
          isInvalid ? (
            <span className="text-error">{t('settings.plugins.validation.options')}</span>
          ) : (
            t('settings.plugins.page.field.optionsInfo')
          )
        }
        settingsItem="plugins.options"
        footer={
          <Textarea
            dir="ltr"
            aria-label={t('settings.plugins.page.field.options')}
            hasError={isInvalid}
            placeholder="{ }"
            value={optionsJson}
            className="font-mono text-code leading-5"
            onChange={(event) => edit({ optionsJson: event.target.value })}
          />
        }
      />
    </>
  )
}

/**
 * Shows no error itself. For a draft, findDraftProblem asks only that the program isn't blank.
 */
export function ProgramField({ value, onChange }: { value: string; onChange: (text: string) => void }) {
  const { t } = useI18n()
  return (
    <SettingsCard title={t('settings.plugins.page.field.content')} settingsItem="plugins.content">
      <Textarea
        dir="ltr"
        aria-label={t('settings.plugins.page.field.content')}
        value={value}
        outerClassName="border-0"
        className="min-h-80 px-3.5 py-3 font-mono text-code leading-5"
        onChange={(event) => onChange(event.target.value)}
      />
    </SettingsCard>
  )
}
