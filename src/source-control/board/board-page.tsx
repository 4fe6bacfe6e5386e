import { type KeyboardEvent, useRef, useState } from 'react'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { FullPage } from '../../ui/full-page'
import { Icon } from '../../ui/icons/icon'
import { isImeComposing } from '../../ui/ime-composing'
import { handleListNavigationKeys } from '../../ui/list-keys'
import { Placeholder } from '../../ui/placeholder'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { ResizeHandle } from '../../ui/resize-handle'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { WorkMenu } from '../actions/work-menu'
import { BrowserHead } from '../browser/browser-head'
import { ItemList } from '../browser/item-list'
import { useBrowser } from '../browser/use-browser'
import { placeOfItem, useHostPlace } from '../data/host-place'
import { HostObstacle } from '../data/host-obstacle'
import { referenceKey } from '../data/references'
import { ItemView } from '../items/item-view'
import { memoryOf, useBoardStore, usualListWidth } from './board-store'

const leave = () => useUIStore.getState().setSourceBoardOpen(false)
const leastWidth = 260

/** All issues and pull requests of a project, in the place of the chat. */
export function BoardPage() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const activeId = useProjectsStore((state) => state.activeProjectId)
  const chosenId = useBoardStore((state) => state.projectId)
  const project = projects.find(({ id }) => id === chosenId) ?? projects.find(({ id }) => id === activeId) ?? projects[0]
  const picker = project && projects.length > 1 && (
    <Select value={project.id} onValueChange={(projectId) => useBoardStore.setState({ projectId })}>
      <SelectTrigger aria-label={t('sourceBoard.project.label')} className="max-w-56"><SelectValue>{projectName(project)}</SelectValue></SelectTrigger>
      <SelectContent>{projects.map((each) => <SelectItem key={each.id} value={each.id}>{projectName(each)}</SelectItem>)}</SelectContent>
    </Select>
  )
  return (
    <FullPage title={t('sourceBoard.title')} backLabel={t('sourceBoard.leave')} actions={picker} isWide onLeave={leave}>
      {project ? <ProjectBoard key={project.id} project={project} /> : <Placeholder icon="folder" title={t('sourceBoard.empty.noProjects')} />}
    </FullPage>
  )
}

function ProjectBoard({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const { repository: directory } = useProjectRepository(project.path, true)
  const place = useHostPlace(directory)
  const context = place.state === 'ready' ? place.context : null
  const browser = useBrowser(context, memoryOf(directory))
  const { highlighted } = browser
  const listWidth = useBoardStore((state) => state.listWidth)
  const listRef = useRef<HTMLDivElement>(null)
  /** Where there is room for one of both. */
  const [isItemOpen, setItemOpen] = useState(false)
  if (!context) return <HostObstacle place={place} />

  const onKeyDown = (event: KeyboardEvent) => {
    if (isImeComposing(event)) return
    const step = (key: string) => browser.step(key === 'ArrowDown' ? 1 : -1)
    if (handleListNavigationKeys(event, step)) return
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') step(event.key)
    else if (event.key === 'Enter' && highlighted) setItemOpen(true)
    else return
    event.preventDefault()
  }
  const itemPlace = highlighted && placeOfItem(context, highlighted.sourceRepo)
  return (
    <>
      <div className={`border-b px-3 pb-3 ${isItemOpen ? '@max-3xl:hidden' : ''}`}>
        <BrowserHead browser={browser} isGitLab={context.provider === 'gitlab'} onKeyDown={onKeyDown} />
      </div>
      <div className="flex min-h-0 flex-1">
        <div
          ref={listRef}
          style={{ width: listWidth }}
          className={`relative max-w-[60%] shrink-0 border-e @max-3xl:w-full! @max-3xl:max-w-none @max-3xl:border-e-0 ${isItemOpen ? '@max-3xl:hidden' : ''}`}
        >
          <ItemList browser={browser} label={t('sourceBoard.title')} onShow={() => setItemOpen(true)} />
          <ResizeHandle
            label={t('sourceBoard.listWidth')}
            edge="end"
            size={listWidth}
            least={leastWidth}
            most={() => Math.min(960, innerWidth * 0.6)}
            onMove={(width) => listRef.current?.style.setProperty('width', `${width}px`)}
            onEnd={(width) => useBoardStore.setState({ listWidth: width })}
            onReset={() => useBoardStore.setState({ listWidth: usualListWidth })}
            className="@max-3xl:hidden"
          />
        </div>
        <div className={`flex min-w-0 flex-1 flex-col ${isItemOpen ? '' : '@max-3xl:hidden'}`}>
          <div className="px-2 py-1 @3xl:hidden">
            <Button variant="ghost" size="sm" className="px-2" onClick={() => setItemOpen(false)}>
              <Icon name="arrow-left-s" />
              {t(highlighted?.kind === 'pull' ? 'sourceBoard.allPulls' : 'sourceBoard.allIssues')}
            </Button>
          </div>
          {highlighted && itemPlace && (
            <ScrollableOverlay outerClassName="min-h-0 flex-1" disableHorizontal preventOverscroll>
              <div className="max-w-3xl">
                <div className="px-4 pt-4"><WorkMenu item={highlighted} context={context} project={project} /></div>
                <ItemView key={referenceKey(highlighted)} item={highlighted} context={itemPlace} directory={directory} />
              </div>
            </ScrollableOverlay>
          )}
        </div>
      </div>
    </>
  )
}
