/*
 * Shows the projects as a scrolling list of buttons, and a press on one starts moving the chat
 * into that project's directory. Projects and home directory come from stores, while the chat and
 * the closing belong to the caller, who ends the dialog by passing `null`. The move runs on in
 * `startSessionTreeMove`, so nothing here waits for it or shows its result.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { startSessionTreeMove } from '../rows/moving/start-session-move'

const choice = 'flex h-8 w-full items-center gap-2 rounded-md px-2 -outline-offset-2 hover:bg-hover active:bg-active pointer-coarse:h-touch'

/** Open for as long as there is a `chat`. */
export function MoveChatToProjectDialog({ chat, onClose }: { chat: SessionRecord | null; onClose(): void }) {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  // Needed twice per row: for the project's label and for writing its path relative to what the
  // user knows as home.
  const home = useDirectoryStore((state) => state.homeDirectory)
  return (
    <Dialog open={chat !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent className="max-w-md">
        <DialogHeader>
          <DialogTitle>{t('sessions.moveChatToProject.title')}</DialogTitle>
          <DialogDescription>{t('sessions.moveChatToProject.description')}</DialogDescription>
        </DialogHeader>
        <div className="-mx-2 max-h-[50dvh] overflow-y-auto">
          {projects.map((project) => (
            <button
              key={project.id}
              type="button"
              className={choice}
              onClick={() => {
                // `chat` is the value of this render, so it stays set in this handler even when
                // the caller turns its own state to `null` here.
                onClose()
                // With no chat there is nothing to move and the press only closes.
                if (chat) void startSessionTreeMove({ kind: 'project', root: chat, projectDirectory: project.path })
              }}
            >
              <ProjectIcon project={project} />
              <span className="me-auto truncate">
                <bdi>{projectDisplayLabel(project, home)}</bdi>
              </span>
              <span dir="ltr" className="max-w-[45%] truncate text-meta text-muted-foreground">
                {formatPathForDisplay(project.path, home)}
              </span>
            </button>
          ))}
        </div>
      </DialogContent>
    </Dialog>
  )
}
