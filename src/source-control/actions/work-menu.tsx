/*
 * Offers a menu that takes an issue or pull request into a chat. Each entry first settles which
 * chat is meant, then has `onLink` attach the item to it, and at last shows the chat with the
 * cursor in its input. For a new session the draft has to be opened before the item is linked,
 * because the link goes to whatever chat `findChat` finds on screen at that moment.
 */
import { startDraftWorktree } from '../../git/worktrees/draft-worktree'
import { useI18n } from '../../i18n/i18n-provider'
import type { ContextDraftTarget } from '../../sessions/drafts/context-drafts-store'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { focusChatInput } from '../../sessions/chat-scope'
import { showChat } from '../../shell/show-chat'
import { Button, type ButtonVariant } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { findChat } from '../attaching/attach-to-chat'
import { giveToDraft } from '../attaching/give-to-draft'

type WorkMenuProps = {
  /** Null: a chat that belongs to none can still take the item along. */
  project: ProjectRecord | null
  /**
   * Used by the worktree entry alone. With `pull` set, that entry is worded as a checkout instead
   * of a new worktree session.
   */
  wish: WorktreeWish
  /** Has the next message of a chat take the item along. */
  onLink(chat: ContextDraftTarget): void
  variant?: ButtonVariant
}

/** Hands an item to an agent: in the chat that was open, in a new session, or in a worktree of its own. */
export function WorkMenu({ project, wish, onLink, variant }: WorkMenuProps) {
  const { t } = useI18n()
  // While a draft for a new session is open there is no current one, even if an id is still
  // stored, so the entry for it disappears.
  const current = useSessionUiStore((state) => (state.newSessionDraft.open ? null : state.currentSessionId))
  const title = useGlobalSessions(({ entityById }) => entityById.get(current ?? '')?.title)
  // The focus waits for the next frame, since the input may not be on the page yet when `showChat`
  // returns.
  const goToChat = () => {
    showChat()
    requestAnimationFrame(focusChatInput)
  }
  // The chat is looked up on selection, not on render. If there is none, `findChat` has told the
  // user, nothing is linked, and the chat view is shown all the same.
  const linkCurrent = () => {
    const chat = findChat()
    if (chat) onLink(chat)
    goToChat()
  }
  // Goes through `giveToDraft`, not `onLink` directly: an item that an earlier start left unsent
  // in the draft is removed first. What the user attached there stays.
  const linkNew = () => {
    giveToDraft(onLink)
    goToChat()
  }
  const startSession = ({ id, path }: ProjectRecord) => {
    openNewSessionDraft({ selectedProjectId: id, directoryOverride: path })
    linkNew()
  }
  // The worktree is not awaited: the item is linked and the chat shown while it is still being
  // made. Until then the draft has the project's own path as its directory.
  const startWorktree = (own: ProjectRecord) => {
    openNewSessionDraft({ selectedProjectId: own.id, directoryOverride: own.path })
    void startDraftWorktree(own, wish)
    linkNew()
  }
  // Without a project no session can be started, and without a current chat there is nothing to
  // link to, so the menu would be empty.
  if (!project && !current) return null
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="sm" variant={variant}>
          <Icon name="chat-new" />
          {t('sourceBoard.actions.work')}
          <Icon name="arrow-down-s" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-w-80">
        {current && (
          <DropdownMenuItem onSelect={linkCurrent}>
            <Icon name="chat-4" />
            <span className="min-w-0">
              {t('sourceBoard.actions.currentSession')}
              {title && <bdi className="block truncate text-meta text-muted-foreground">{title}</bdi>}
            </span>
          </DropdownMenuItem>
        )}
        {project && (
          <>
            <DropdownMenuItem onSelect={() => startSession(project)}>
              <Icon name="chat-new" />
              {t('sourceBoard.actions.newSession')}
            </DropdownMenuItem>
            <DropdownMenuItem onSelect={() => startWorktree(project)}>
              <Icon name="git-branch" />
              {t(wish.pull ? 'sourceBoard.actions.checkoutWorktree' : 'sourceBoard.actions.newWorktreeSession')}
            </DropdownMenuItem>
          </>
        )}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
