import { useI18n } from '../../../../i18n/i18n-provider'
import { projectName, type ProjectRecord } from '../../../../sessions/projects/project-records'
import { SettingsSegmentedControl } from '../../../../ui/settings/settings-segmented-control'
import { SettingsCardRow } from '../../../../kit/settings/settings-card'

type ScopeChoiceProps<Scope extends string> = {
  value: Scope
  /** What the store calls the user's own configuration. */
  own: Scope
  /** `projectPath`: that of the project which was chosen. */
  onChange(scope: Scope, projectPath?: string): void
  /** Whose folder "project" means. */
  project: ProjectRecord | null
}

/** Where a new item is kept: with the user, or in the project, where everybody who works on it gets it. */
export function ScopeChoice<Scope extends string>({ value, own, onChange, project }: ScopeChoiceProps<Scope | 'project'>) {
  const { t } = useI18n()
  if (!project) return null
  const name = projectName(project)
  return (
    <SettingsCardRow label={t('settings.item.scope')} description={t('settings.item.scope.hint')}>
      <SettingsSegmentedControl
        aria-label={t('settings.item.scope')}
        value={value}
        options={[
          { value: own, label: t('settings.common.scope.global') },
          { value: 'project', label: t('settings.item.scope.project', { name }) },
        ]}
        onChange={(scope) => onChange(scope, scope === 'project' ? project.path : undefined)}
      />
    </SettingsCardRow>
  )
}
