/*
 * Draws the part of the work status that lists a project's pinned notes and plans, and one row
 * that counts its memories. The chat's directory leads to a project, whose id then feeds the three
 * hooks that supply the rows. A click hides the floating work status and opens what the row stands
 * for.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { WorkStatusRow, WorkStatusSection } from '../../kit/panels/panel-parts'
import { summarizeMarkdown } from '../../lib/markdown-summary'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { useScopeProject } from '../../sessions/projects/use-scope-project'
import type { WorkStatusPart, WorkStatusScope } from '../../shell/chat/work-status-parts'
import { useUIStore } from '../../shell/ui-store'
import { hideFloatingWorkStatus } from '../../shell/work-status-view'
import { useAgentMemory } from '../memory/agent-memory-store'
import { openNotes } from '../notes/open-notes'
import { useSessionPins } from './use-session-pins'
import { useProjectContext } from './watch-project-context'

/** What the agent of the chat is told beside the conversation. */
export const knowledgeSection: WorkStatusPart = { labelKey: 'chat.workStatus.section.contextBreakdown', View: KnowledgeSection }

/**
 * Apart from ProjectKnowledge so that the hooks there run only once there is a project to ask
 * about.
 */
function KnowledgeSection({ directory }: WorkStatusScope) {
  const project = useScopeProject(directory)
  // Another server or project gives another key, so the inner component is mounted anew and
  // carries no state over.
  return project && <ProjectKnowledge key={`${getRuntimeKey()}:${project.id}`} project={project} directory={directory} />
}

function ProjectKnowledge({ project, directory }: { project: ScopeProject; directory: string }) {
  const { t } = useI18n()
  const entry = useProjectContext(project.id)
  const pins = useSessionPins(directory, project.id)
  const memory = useAgentMemory(project.id)
  const notes = entry.notes.filter((note) => pins.isPinned('note', note))
  const plans = entry.plans.filter((plan) => pins.isPinned('plan', plan))
  // Flagged memories don't count: two of the project and three global ones, one of them flagged,
  // make 4.
  const memories = [...memory.project, ...memory.global].filter(({ flagged }) => !flagged).length
  // Has to stay below the hooks, which React needs in the same order at each render. Without it, a
  // bare title would show.
  if (notes.length + plans.length + memories === 0) return null
  // Wraps an action into a click handler, so nothing runs while rendering.
  const open = (action: () => void) => () => {
    hideFloatingWorkStatus()
    action()
  }
  // A note with an empty body still gets a row: `split` gives at least one element, so the first
  // line is there to be summarized.
  return (
    <WorkStatusSection title={t('chat.workStatus.section.contextBreakdown')}>
      {notes.map(({ id, body }) => (
        <WorkStatusRow
          key={id}
          icon="sticky-note"
          label={summarizeMarkdown(body.split('\n')[0]!)}
          actionLabel={t('commandPalette.item.openNotes')}
          onClick={open(() => openNotes('notes', directory))}
        />
      ))}
      {plans.map(({ id, title }) => (
        <WorkStatusRow
          key={id}
          icon="survey"
          label={title}
          actionLabel={t('chat.workStatus.knowledge.openPlan')}
          onClick={open(() => useUIStore.getState().openProjectKnowledgePlan(directory, project.id, id, { label: title }))}
        />
      ))}
      {memories > 0 && (
        <WorkStatusRow
          icon="brain"
          label={t('chat.workStatus.knowledge.memories', { count: memories })}
          actionLabel={t('chat.workStatus.knowledge.openMemory')}
          onClick={open(() => openNotes('memory', directory))}
        />
      )}
    </WorkStatusSection>
  )
}
