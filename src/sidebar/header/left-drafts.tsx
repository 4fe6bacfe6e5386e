import { useI18n } from '../../i18n/i18n-provider'
import { isDraftWritten, readDraft } from '../../sessions/drafts/composer-drafts'
import { identityOfNewSession, unlessHalfWritten } from '../../sessions/drafts/session-draft'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Icon } from '../../ui/icons/icon'
import { openDraft } from '../list/sidebar-actions'
import { TabShape } from './session-tab'

/** New sessions that were left half written, each in its project: without a way back their words would seem lost. */
export function LeftDrafts() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  // Their words change only while they are on screen.
  const shown = useSessionUiStore(({ newSessionDraft }) => newSessionDraft)
  return projects.map((project) => {
    const wish = unlessHalfWritten({ selectedProjectId: project.id })
    const identity = identityOfNewSession(wish)
    if ((shown.open && shown.selectedProjectId === project.id) || !isDraftWritten(identity)) return null
    const title = readDraft(identity).text.trim() || t('miniChat.header.newSession')
    return (
      <div key={project.id} className="session-tab-slot">
        <TabShape isActive={false}>
          <button type="button" title={title} className="session-tab-title" onClick={() => openDraft(wish)}>
            <ProjectIcon project={project} />
            <Icon name="pencil" className="size-3.5 shrink-0" />
            <bdi className="truncate">{title}</bdi>
          </button>
        </TabShape>
      </div>
    )
  })
}
