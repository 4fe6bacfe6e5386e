/*
 * Edits the shared plans folder of a project in one settings row. Typed text is a draft laid over
 * the stored value. Leaving the field saves it through `change`, and the draft goes once that
 * succeeds or nothing differs.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { fieldWidth } from '../../kit/settings/field-width'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { mergeClassNames } from '../../ui/class-names'
import { isImeComposing } from '../../ui/ime-composing'
import { Input } from '../../ui/input'
import { useProjectSetup } from './use-project-setup'

/** Plans in this folder are shared by all who work on the project. */
export function PlansFolderRow({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const { setup, change } = useProjectSetup(project)
  // Null means untouched, so the field follows the stored value. An empty string is a real edit
  // that clears the folder.
  const [draft, setDraft] = useState<string | null>(null)
  const [isSaving, setSaving] = useState(false)
  const stored = setup?.shared.plansDir ?? ''
  const save = async () => {
    const plansDir = draft?.trim() ?? stored
    if (plansDir === stored) return setDraft(null)
    setSaving(true)
    // A cleared folder is sent as null, not as an empty string. After a failed save the draft
    // stays, so the typed path isn't lost.
    if (await change(() => [{ scope: 'shared', lists: { plansDir: plansDir || null } }])) setDraft(null)
    setSaving(false)
  }
  return (
    <SettingsCardRow
      label={t('settings.projects.shared.plansDir')}
      description={t('settings.projects.shared.plansDirInfo')}
      settingsItem="projects.shared.plansDir"
    >
      <Input
        dir="ltr"
        aria-label={t('settings.projects.shared.plansDir')}
        placeholder="docs/plans"
        value={draft ?? stored}
        disabled={!setup || setup.shared.status === 'invalid' || isSaving}
        className={mergeClassNames(fieldWidth, 'not-placeholder-shown:font-mono')}
        onChange={(event) => setDraft(event.target.value)}
        onBlur={() => void save()}
        onKeyDown={(event) => {
          // Enter saves by way of the blur. While an input method composes, Enter only confirms
          // its text.
          if (event.key === 'Enter' && !isImeComposing(event)) event.currentTarget.blur()
        }}
      />
    </SettingsCardRow>
  )
}
