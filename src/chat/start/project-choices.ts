/*
 * Builds the searchable list of draft targets that both the popover and the phone overlay show.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import type { ProjectRecord } from '../../sessions/projects/projects-store'
import { fuzzyFilter } from '../../ui/fuzzy'

/** Chats first, then the projects, as far as they match. */
export function useProjectChoices(projects: readonly ProjectRecord[], query: string): { id: string; project: ProjectRecord | null }[] {
  const { t } = useI18n()
  // Null becomes the chats entry, so two projects give three choices. Chats go through the filter
  // too, under their translated label and an empty path.
  const choices = [null, ...projects].map((project) => ({ id: project?.id ?? chatsProjectId, project }))
  return fuzzyFilter(choices, query, ({ project }) => [projectDisplayLabel(project) ?? t('layout.mainTab.chat'), project?.path ?? ''])
}
