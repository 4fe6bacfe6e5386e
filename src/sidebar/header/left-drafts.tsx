import { useComposerText, writtenText } from '../../chat/composer/content/composer-texts'
import { useI18n } from '../../i18n/i18n-provider'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { identityOfNewSession, unlessHalfWritten } from '../../sessions/drafts/session-draft'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { Icon } from '../../ui/icons/icon'
import { openDraft } from '../list/sidebar-actions'
import { TabShape } from './session-tab'

/** New sessions that were left half written, each in its project: without a way back their words would seem lost. */
export function LeftDrafts() {
  const projects = useProjectsStore((state) => state.projects)
  const { open, target, selectedProjectId } = useSessionUiStore(({ newSessionDraft }) => newSessionDraft)
  const shownId = open && (target === 'chat' ? chatsProjectId : selectedProjectId)
  return [null, ...projects].map((project) => {
    const id = project?.id ?? chatsProjectId
    return id !== shownId && <LeftDraft key={id} project={project} />
  })
}

/** Without a project: among the chats. */
function LeftDraft({ project }: { project: ProjectRecord | null }) {
  const { t } = useI18n()
  const wish = project
    ? unlessHalfWritten({ selectedProjectId: project.id })
    : { selectedProjectId: chatsProjectId, directoryOverride: null }
  const identity = identityOfNewSession(wish)
  // Another window may send them, and what could not be sent comes back.
  const text = useComposerText(identity, writtenText)
  if (!isDraftWritten(identity)) return null
  const title = text.trim() || t('miniChat.header.newSession')
  return (
    <div className="session-tab-slot">
      <TabShape isActive={false}>
        <button type="button" title={title} className="session-tab-title" onClick={() => openDraft(wish)}>
          {project ? <ProjectIcon project={project} /> : <Icon name="chat-4" className="size-3.5 shrink-0" />}
          <Icon name="pencil" className="size-3.5 shrink-0" />
          <bdi className="truncate">{title}</bdi>
        </button>
      </TabShape>
    </div>
  )
}
