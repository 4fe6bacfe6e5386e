import type { SourceControlContext } from '../../contract/source-control'
import type { RepositoryReference } from '../../contract/trackers'
import { normalizeBranchName } from '../../git/branches/branch-name'
import { startDraftWorktree } from '../../git/worktrees/draft-worktree'
import { useI18n } from '../../i18n/i18n-provider'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import type { WorktreeWish } from '../../sessions/worktrees/awaited-worktree'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { focusChatInput } from '../../sessions/chat-scope'
import { showChat } from '../../shell/show-chat'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { placeOfItem } from '../data/host-place'
import { findChat } from '../attaching/attach-to-chat'
import { linkItems } from '../attaching/link-items'

const longestName = 40

/** A pull request brings its own commits along, an issue a name for the new branch. */
function wishFor(item: RepositoryReference, context: SourceControlContext): WorktreeWish {
  if (item.kind === 'issue') {
    const words = item.title.toLowerCase().replace(/[^\p{L}\p{N}]+/gu, '-').slice(0, longestName).replace(/^-|-$/g, '')
    return { preferredName: normalizeBranchName(`${item.number}-${words}`) }
  }
  const { number, head, headSha, headRepo } = item
  return { pull: { context: placeOfItem(context, item.sourceRepo), number, head, headSha, headRepo: headRepo && { owner: headRepo.owner, repo: headRepo.repo } } }
}

type WorkMenuProps = { item: RepositoryReference; context: SourceControlContext; project: ProjectRecord }

/** Hands an issue or pull request to an agent: in the chat that was open, in a new session, or in a worktree of its own. */
export function WorkMenu({ item, context, project }: WorkMenuProps) {
  const { t } = useI18n()
  const current = useSessionUiStore((state) => (state.newSessionDraft.open ? null : state.currentSessionId))
  const title = useGlobalSessions(({ entityById }) => entityById.get(current ?? '')?.title)
  /** Once the chat is the one that is meant. */
  const link = () => {
    const chat = findChat()
    if (chat) linkItems(chat, context, [{ item, withDiff: false }])
    showChat()
    requestAnimationFrame(focusChatInput)
  }
  const startSession = () => {
    openNewSessionDraft({ selectedProjectId: project.id, directoryOverride: project.path })
    link()
  }
  const startWorktree = () => {
    openNewSessionDraft({ selectedProjectId: project.id, directoryOverride: project.path })
    void startDraftWorktree(project, wishFor(item, context))
    link()
  }
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button size="sm"><Icon name="chat-new" />{t('sourceBoard.actions.work')}<Icon name="arrow-down-s" /></Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="max-w-80">
        {current && (
          <DropdownMenuItem onSelect={link}>
            <Icon name="chat-4" />
            <span className="min-w-0">
              {t('sourceBoard.actions.currentSession')}
              {title && <bdi className="block truncate text-meta text-muted-foreground">{title}</bdi>}
            </span>
          </DropdownMenuItem>
        )}
        <DropdownMenuItem onSelect={startSession}><Icon name="chat-new" />{t('sourceBoard.actions.newSession')}</DropdownMenuItem>
        <DropdownMenuItem onSelect={startWorktree}>
          <Icon name="git-branch" />
          {t(item.kind === 'pull' ? 'sourceBoard.actions.checkoutWorktree' : 'sourceBoard.actions.newWorktreeSession')}
        </DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
