/*
 * Offers a way back to each new session that was written but not sent. `LeftDrafts` lists the
 * places where one can begin, which are the chats, the project folders and their worktrees, and
 * leaves out the one on screen. Each remaining place gets a `LeftDraft`, which watches its text
 * and attachments and renders nothing while there is no content. The look comes from `Entry`, a
 * tab unless the caller passes something else.
 */
import { useEffect, useLayoutEffect, useRef, type ComponentType, type ReactNode } from 'react'
import { useComposerText, writtenText } from '../../chat/composer/content/composer-texts'
import { loadLeftAttachments } from '../../chat/composer/content/stored-attachments'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { draftKey, holdDraft, identityOfDraftKey, isDraftWritten } from '../../sessions/drafts/composer-drafts'
import { selectAttachedFiles, useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { identityOfNewSession } from '../../sessions/drafts/session-draft'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { folderInWorktree, listWorktreesOf } from '../../sessions/worktrees/worktree-records'
import { Icon } from '../../ui/icons/icon'
import { showTab } from '../../ui/tabs/sortable-tab-item'
import { openDraft } from '../list/sidebar-actions'
import { looseId, TabShape } from './session-tab'

export type DraftEntryProps = { title: string; onOpen(): void; children: ReactNode }

/** New sessions that were left half written, each in its folder: without a way back their words would seem lost. */
export function LeftDrafts({ Entry = DraftTab }: { Entry?: ComponentType<DraftEntryProps> }) {
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const { open, target, directoryOverride } = useSessionUiStore(({ newSessionDraft }) => newSessionDraft)
  // Three kinds of value: false while no new session is open, which equals no folder and so hides
  // nothing; null for the chats, like the first place below; otherwise the normalized path.
  const shownFolder = open && (target === 'chat' ? null : normalizePath(directoryOverride))
  const places = projects.flatMap((project) => {
    const folders = [normalizePath(project.path), ...listWorktreesOf(worktrees, project.path).map(folderInWorktree)]
    // A worktree record may lead to the folder of the project itself. The set keeps one of them,
    // which also keeps the React keys unique within the project.
    return [...new Set(folders)].map((folder) => ({ project, folder }))
  })
  return [{ project: null, folder: null }, ...places]
    .filter(({ folder }) => folder !== shownFolder)
    .map((place) => <LeftDraft key={`${place.project?.id} ${place.folder}`} Entry={Entry} {...place} />)
}

/**
 * Is not drawn as active, because the draft on screen has been filtered out before.
 */
function DraftTab({ title, onOpen, children }: DraftEntryProps) {
  const ref = useRef<HTMLDivElement>(null)
  // The tab of the new session on screen comes after this one, which would push it out of sight.
  useLayoutEffect(() => showTab(ref.current!.parentElement, looseId), [])
  // A click by keyboard has a detail of 0 and a first press 1, so both open the draft; the second
  // press of a double click has 2.
  return (
    <div ref={ref} className="session-tab-slot">
      <TabShape isActive={false}>
        <button
          type="button"
          title={title}
          className="session-tab-title"
          // Another one is in this place by the second half of a double click.
          onClick={(event) => event.detail < 2 && onOpen()}
        >
          {children}
        </button>
      </TabShape>
    </div>
  )
}

type LeftDraftProps = {
  /** None: among the chats. */
  project: ProjectRecord | null
  /**
   * Null exactly when `project` is null.
   */
  folder: string | null
  Entry: ComponentType<DraftEntryProps>
}

/**
 * One component for each place, since the hooks below subscribe to a single identity and cannot be
 * called in a loop.
 */
function LeftDraft({ project, folder, Entry }: LeftDraftProps) {
  const { t } = useI18n()
  // Used both to find the identity and to open the draft, so what opens is the draft whose text is
  // shown.
  const wish = { selectedProjectId: project?.id ?? chatsProjectId, directoryOverride: folder }
  const identity = identityOfNewSession(wish)
  // Another window may send them, and what could not be sent comes back.
  const text = useComposerText(identity, writtenText)
  // The result is not needed. The subscription renders this again when files are attached or
  // removed, and `isDraftWritten` is then asked anew.
  useComposerInputStore((state) => selectAttachedFiles(state, identity))
  // A string compares by value. The identity object may be a new one on each render, and as a
  // dependency it would then load the attachments again each time.
  const key = draftKey(identity)
  useEffect(() => void loadLeftAttachments(identityOfDraftKey(key)), [key])
  // Comes after the hooks, so an empty place goes on watching and its entry appears as soon as
  // something is written there.
  if (!isDraftWritten(identity)) return null
  const open = () => {
    // Also out of another window.
    holdDraft(identity)
    openDraft(wish)
  }
  // A draft with only attachments or blanks has no text to show and takes the general name.
  const title = text.trim() || t('miniChat.header.newSession')
  return (
    <Entry title={title} onOpen={open}>
      {project ? <ProjectIcon project={project} /> : <Icon name="chat-4" className="size-3.5 shrink-0" />}
      <Icon name="pencil" className="size-3.5 shrink-0" />
      <bdi className="truncate">{title}</bdi>
    </Entry>
  )
}
