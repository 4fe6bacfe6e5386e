/*
 * Shows the notes, to-dos, plans and agent memory of the project a folder belongs to, or a single
 * plan when the tab names one. The outer component owns a focusable frame and answers focus
 * requests for 'notes'; inside it, the tab and the folder decide between plan, placeholder and
 * project view. The project view reads the project's entry and memory, measures its own width and
 * hands the same props to whichever section is current. The current section lives in a store
 * shared by all panels, while the search text and the split belong to one mounted project view.
 */
import { useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import type { TranslationKey } from '../../i18n/translate'
import { getRuntimeKey } from '../../runtime/endpoint'
import { explainFailure } from '../../sessions/describe-failure'
import type { ScopeProject } from '../../sessions/directories/session-scope'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useScopeProject } from '../../sessions/projects/use-scope-project'
import { askForFocus, useFocusWhenAsked } from '../../shell/awaited-focus'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { readPlanOfTab } from '../../shell/ui-state/ui-context-panel'
import { useUIStore } from '../../shell/ui-store'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { Icon, type IconName } from '../../ui/icons/icon'
import { lateView } from '../../ui/late-view'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { SearchInput } from '../../ui/search-input'
import { projectContextOf } from '../context/project-context-store'
import { useProjectContext } from '../context/watch-project-context'
import { useAgentMemory } from '../memory/agent-memory-store'
import { useUnseenMemory } from '../memory/unseen-memory'
import { MemorySection } from './memory-section'
import { type NotesSectionName, useNotesPanelStore } from './notes-panel-store'
import { NotesSection } from './notes-section'
import { PlansSection } from './plans-section'
import { TodosSection } from './todos-section'

/**
 * The dynamic import yields the whole module, so `then` picks the one component out of it. A
 * static import of the plan view elsewhere in this module would pull its code in again at once.
 */
const PlanView = lateView(() => import('../plans/plan-view').then((module) => module.PlanView))

/**
 * The order here is the order of the buttons, since Object.keys keeps the order in which string
 * keys were written. The Record type demands an entry for each section name, so a new name fails
 * to compile until it has an icon, a label and, further down, a count.
 */
const sections: Record<NotesSectionName, { icon: IconName; label: TranslationKey }> = {
  notes: { icon: 'sticky-note', label: 'rightSidebar.contextNotesTodo.notes.title' },
  todos: { icon: 'list-check-2', label: 'rightSidebar.contextNotesTodo.todo.title' },
  plans: { icon: 'survey', label: 'rightSidebar.contextNotesTodo.plans.title' },
  memory: { icon: 'brain', label: 'rightSidebar.contextNotesTodo.memory.title' },
}

/** In pixels: a list and one of its entries have room side by side. */
const splitWidth = 640

/** Notes, to-dos, plans and the agent's memory of the project that the folder belongs to. A tab of its own shows a single plan. */
export function NotesPanel(place: SurfacePlace) {
  const frameRef = useRef<HTMLDivElement>(null)
  // The frame is rendered whatever the content turns out to be, so the ref is set once the panel
  // is mounted, even when only the placeholder shows.
  useFocusWhenAsked('notes', place.visible, () => focusField(frameRef.current!))
  // A press beside its fields leaves the focus here, so that no letter goes to the chat.
  return (
    <div ref={frameRef} data-notes-panel tabIndex={-1} className="h-full outline-none">
      <PanelContent {...place} />
    </div>
  )
}

/** Where something can be written, else where it can be looked for. */
function focusField(frame: HTMLElement): void {
  // Takes the first match in document order that is not within an inert part, since focusing
  // something inert does nothing and the request would be lost.
  const find = (selector: string) => [...frame.querySelectorAll<HTMLElement>(selector)].find((field) => !field.closest('[inert]'))
  // With a finger no field is chosen, because focus in one would bring up the screen keyboard.
  // Otherwise a text area or editor wins over the search input, although the search stands earlier
  // in the document; a plain input is only the second choice.
  const field = isFingerAtWork() ? undefined : (find('textarea, [contenteditable="true"]') ?? find('input'))
  void (field ?? frame).focus({ preventScroll: true })
}

/**
 * The plan comes before the project check, so a plan tab also opens for a folder without a
 * project. Both lookups stay above the returns: the project one is a hook and has to run on every
 * render.
 */
function PanelContent({ directory, tab, visible }: SurfacePlace) {
  const { t } = useI18n()
  const project = useScopeProject(directory)
  const plan = readPlanOfTab(tab)
  if (plan) return <PlanView key={plan.planId} {...plan} {...{ directory, tab, visible }} />
  if (!project)
    return (
      <Placeholder icon="book-marked" title={t('rightSidebar.contextNotesTodo.noProject')}>
        {t('rightSidebar.contextNotesTodo.noProjectHint')}
      </Placeholder>
    )
  // Another runtime or another project gives a new key and thus a fresh view: the search text is
  // empty again and the width is measured anew. Without the key, a search typed for one project
  // would filter the next one.
  return <ProjectNotes key={`${getRuntimeKey()}:${project.id}`} project={project} directory={directory} isVisible={visible} />
}

function ProjectNotes({ project, directory, isVisible }: { project: ScopeProject; directory: string; isVisible: boolean }) {
  const { t } = useI18n()
  const entry = useProjectContext(project.id, isVisible)
  const memory = useAgentMemory(project.id)
  // Adds up both kinds of memory: 2 unseen of the project and 1 global one show as +3 on the
  // memory button, though not while memory is the current section.
  const unseen = useUnseenMemory('project', project.id, memory.project) + useUnseenMemory('global', project.id, memory.global)
  const isMemoryOn = useUIStore((state) => state.agentMemoryToolEnabled)
  const chosen = useNotesPanelStore((state) => state.section)
  // If memory was chosen and its tool is then switched off, notes show instead. The store still
  // holds 'memory', so switching the tool on again brings that section back.
  const section = chosen === 'memory' && !isMemoryOn ? 'notes' : chosen
  const [query, setQuery] = useState('')
  const frameRef = useRef<HTMLDivElement>(null)
  const [isSplit, setSplit] = useState(false)
  // The observer reports after layout and before painting, and flushSync makes React render within
  // that same step; a plain state update could come a frame later. A width of 640 splits, 639 does
  // not.
  useLayoutEffect(() => {
    // Before the first picture, where one entry would begin with the room of two.
    const observer = new ResizeObserver(([frame]) => flushSync(() => setSplit(frame!.contentRect.width >= splitWidth)))
    observer.observe(frameRef.current!)
    return () => observer.disconnect()
  }, [])

  // Only open to-dos count: of 5 with 2 completed, the button says 3. The search does not change
  // these numbers, and a zero is not shown at all.
  const counts: Record<NotesSectionName, number> = {
    notes: entry.notes.length,
    todos: entry.todos.filter(({ completed }) => !completed).length,
    plans: entry.plans.length,
    memory: memory.project.length + memory.global.length,
  }
  // The composer beside it may be for another project.
  const record = useProjectsStore(({ projects }) => projects.find(({ id }) => id === project.id))
  const name = record ? projectName(record) : t('sessions.scheduledTasks.dialog.project.chats')
  // The sections get the trimmed search while the field keeps what was typed. Blanks alone
  // therefore count as no search, and a space typed between two words is not swallowed.
  const props = { project, directory, entry, query: query.trim(), isSplit, isVisible }
  return (
    <div ref={frameRef} className="@container flex h-full min-h-0 flex-col">
      <nav
        aria-label={t('rightSidebar.contextNotesTodo.sections')}
        className="mv-touch-buttons flex h-10 shrink-0 items-center gap-0.5 border-b px-2 pointer-coarse:h-12"
      >
        {(Object.keys(sections) as NotesSectionName[])
          .filter((name) => name !== 'memory' || isMemoryOn)
          .map((name) => {
            const { icon, label } = sections[name]
            // Compared with the section in effect, not the chosen one, so the notes button is
            // marked when memory is switched off. In a narrow panel the current button keeps its
            // label longest: at 20rem the others are down to their icons, below 14rem it is too.
            const isCurrent = name === section
            return (
              <button
                key={name}
                type="button"
                aria-label={t(label)}
                aria-current={isCurrent ? 'page' : undefined}
                title={t(label)}
                className="flex h-7 items-center gap-1.5 rounded-md px-2 text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active aria-[current]:bg-selection aria-[current]:text-foreground pointer-coarse:h-9"
                onClick={() => {
                  useNotesPanelStore.setState({ section: name })
                  askForFocus('notes')
                }}
              >
                <Icon name={icon} className="size-3.5" />
                <span className={isCurrent ? '@max-[14rem]:hidden' : '@max-[26rem]:hidden'}>{t(label)}</span>
                {counts[name] > 0 && <span className="text-meta text-muted-foreground tabular-nums">{counts[name]}</span>}
                {name === 'memory' && unseen > 0 && !isCurrent && (
                  <span
                    className="text-meta font-medium text-primary tabular-nums"
                    role="img"
                    aria-label={t('rightSidebar.contextNotesTodo.memory.unseenTitle', { count: unseen })}
                  >
                    +{unseen}
                  </span>
                )}
              </button>
            )
          })}
      </nav>
      <div className={isSplit ? 'border-b p-3' : 'px-3 pt-3'}>
        <SearchInput
          inputSize="compact"
          label={t('rightSidebar.contextNotesTodo.search.label', { project: name })}
          value={query}
          onValueChange={setQuery}
        />
      </div>
      {section !== 'memory' && !entry.isLoaded && entry.failure !== null && (
        <LoadFailure title={t('rightSidebar.contextNotesTodo.loadFailed')} onTryAgain={() => void projectContextOf(project.id).load()}>
          {explainFailure(entry.failure)}
        </LoadFailure>
      )}
      {section === 'notes' && <NotesSection {...props} />}
      {section === 'todos' && <TodosSection {...props} />}
      {section === 'plans' && <PlansSection {...props} />}
      {section === 'memory' && <MemorySection {...props} memory={memory} />}
    </div>
  )
}
