import { useLinearWorkspaces } from '../../accounts/linear-workspaces'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { FullPage } from '../../ui/full-page'
import { Placeholder } from '../../ui/placeholder'
import { SettingsSegmentedControl } from '../../ui/settings/settings-segmented-control'
import { WorkMenu } from '../actions/work-menu'
import { wishForItem } from '../actions/worktree-wish'
import { linkItems } from '../attaching/link-items'
import { BrowserHead } from '../browser/browser-head'
import { describeItem } from '../browser/describe-item'
import { useBrowser } from '../browser/use-browser'
import { HostObstacle } from '../data/host-obstacle'
import { placeOfItem, useHostPlace } from '../data/host-place'
import { referenceKey } from '../data/references'
import { ItemView } from '../items/item-view'
import { LinearBoard } from '../linear/linear-board'
import { memoryOf, useBoardStore } from './board-store'
import { ListAndItem } from './list-and-item'
import { ProjectSelect } from './project-select'

const leave = () => useUIStore.getState().setSourceBoardOpen(false)

/** All issues and pull requests of a project, in the place of the chat. */
export function BoardPage() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const activeId = useProjectsStore((state) => state.activeProjectId)
  const { projectId, source } = useBoardStore()
  const { isMobile } = useDeviceInfo()
  const hasLinear = useLinearWorkspaces().length > 0
  const project = projects.find(({ id }) => id === projectId) ?? projects.find(({ id }) => id === activeId) ?? projects[0]
  const shown = hasLinear ? source : 'repository'
  const choices = (
    <>
      {hasLinear && (
        <SettingsSegmentedControl
          aria-label={t('sourceBoard.source.label')}
          className="shrink-0 flex-nowrap"
          value={shown}
          options={[{ value: 'repository', label: t('sourceBoard.source.repository') }, { value: 'linear', label: 'Linear' }]}
          onChange={(next) => useBoardStore.setState({ source: next })}
        />
      )}
      {project && shown === 'repository' && (
        <ProjectSelect label={t('sourceBoard.project.label')} project={project} onChoose={({ id }) => useBoardStore.setState({ projectId: id })} />
      )}
    </>
  )
  return (
    <FullPage title={t('sourceBoard.title')} backLabel={t('sourceBoard.leave')} actions={!isMobile && choices} isWide onLeave={leave}>
      {isMobile && (hasLinear || projects.length > 1) && <div className="flex flex-wrap gap-2 px-3 pb-2">{choices}</div>}
      {!project && <Placeholder icon="folder" title={t('sourceBoard.empty.noProjects')} />}
      {project && shown === 'repository' && <ProjectBoard key={project.id} project={project} />}
      {project && shown === 'linear' && <LinearBoard usualProject={project} />}
    </FullPage>
  )
}

function ProjectBoard({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const { repository: directory } = useProjectRepository(project.path, true)
  const place = useHostPlace(directory)
  const context = place.state === 'ready' ? place.context : null
  const browser = useBrowser(context, memoryOf(directory))
  const { highlighted, kind } = browser
  if (!context) return <HostObstacle place={place} />
  return (
    <ListAndItem
      browser={browser}
      describe={describeItem}
      emptyText={t(kind === 'pull' ? 'references.picker.empty.pulls' : 'references.picker.empty.issues', { provider: context.provider })}
      head={<BrowserHead browser={browser} provider={context.provider} />}
      backLabel={t(highlighted?.kind === 'pull' ? 'sourceBoard.allPulls' : 'sourceBoard.allIssues', { provider: context.provider })}
    >
      {highlighted && (
        <>
          <div className="px-4 pt-4"><WorkMenu project={project} wish={wishForItem(highlighted, context)} onLink={(chat) => linkItems(chat, context, [{ item: highlighted, withDiff: false }])} /></div>
          <ItemView
            key={referenceKey(highlighted)}
            item={highlighted}
            context={placeOfItem(context, highlighted.sourceRepo)}
            directory={directory}
            onChanged={() => void browser.list.reload()}
          />
        </>
      )}
    </ListAndItem>
  )
}
