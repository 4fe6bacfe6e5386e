/*
 * Draws the icon and name of a project, once for lists and once for the button that opens them.
 * The two differ only in what they show for null.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { Icon } from '../../ui/icons/icon'

/** Null stands for chats without a project. */
export function ProjectLabel({ project }: { project: ProjectRecord | null }) {
  const { t } = useI18n()
  // The home directory is handed to `projectDisplayLabel` along with the project; the translated
  // chat label steps in when that gives no name.
  const home = useDirectoryStore((state) => state.homeDirectory)
  return (
    <span className="flex min-w-0 items-center gap-1.5">
      {project ? <ProjectIcon project={project} /> : <Icon name="chat-4" className="text-muted-foreground" />}
      <bdi className="truncate">{projectDisplayLabel(project, home) ?? t('layout.mainTab.chat')}</bdi>
    </span>
  )
}

/** What a project button says: without a project it asks for one. */
export function ChosenProjectLabel({ project }: { project: ProjectRecord | null }) {
  const { t } = useI18n()
  // In a list null is a real choice, chats; on the button it means that none is chosen yet, hence
  // the prompt.
  if (project) return <ProjectLabel project={project} />
  return (
    <>
      <Icon name="folder" className="size-3.5" />
      <span className="truncate">{t('chat.chatInput.chooseProject')}</span>
    </>
  )
}
