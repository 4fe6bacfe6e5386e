/*
 * Switches between the tabs of one project and shows the content of the chosen one. The caller
 * holds the tab and passes it to both components. Only the chosen tab is mounted, so a switch
 * drops what its components hold in state; that is why the change is handed to `leaveForms` and
 * not made directly.
 */
import { useI18n } from '../../i18n/i18n-provider'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { leaveForms } from '../../shell/unsaved-forms'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { VariablesCard } from '../variables/variables-card'
import { VariablesCommandRow } from '../variables/variables-command-row'
import { ProjectActions } from './project-actions'
import { ProjectGeneral } from './project-general'
import { canRunActions, projectCards, type ProjectTab, projectTabs } from './project-tabs'
import { ProjectWorktrees } from './project-worktrees'

// All settings of one project, for the page of the settings and for the dialog of the sidebar.

export function ProjectTabSwitch({ tab, onChange }: { tab: ProjectTab; onChange: (tab: ProjectTab) => void }) {
  const { t } = useI18n()
  // Actions are left out where the layout has no dialog to start them from. `ProjectTabContent`
  // doesn't ask this again and shows whatever tab it is given.
  const tabs = projectTabs.filter((value) => value !== 'actions' || canRunActions())
  return (
    <SettingsSegmentedControl
      aria-label={t('settings.page.projects.title')}
      value={tab}
      options={tabs.map((value) => ({ value, label: t(`settings.projects.tab.${value}`) }))}
      onChange={(chosen) => void leaveForms(() => onChange(chosen))}
    />
  )
}

/** `onLeave` closes what it is shown in. */
export function ProjectTabContent({ project, tab, onLeave }: { project: ProjectRecord; tab: ProjectTab; onLeave: () => void }) {
  const { t } = useI18n()
  // Encoding keeps the id within one path segment: `a/b` becomes `a%2Fb`. The card and its command
  // row share the address.
  const variablesAddress = `/api/projects/${encodeURIComponent(project.id)}/environment`
  return (
    <div>
      {tab === 'general' && <ProjectGeneral project={project} />}
      {tab === 'actions' && <ProjectActions project={project} />}
      {tab === 'worktrees' && <ProjectWorktrees project={project} onLeave={onLeave} />}
      {tab === 'variables' && (
        <VariablesCard
          address={variablesAddress}
          title={t('settings.environment.project.title')}
          description={t('settings.environment.project.description')}
          settingsItem={projectCards.variables.id}
        >
          {({ known, update }) => <VariablesCommandRow address={variablesAddress} known={known} onChanged={update} />}
        </VariablesCard>
      )}
    </div>
  )
}
