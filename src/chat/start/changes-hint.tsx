import { useI18n } from '../../i18n/i18n-provider'
import { useChatContentPlace } from '../../sessions/drafts/content-place'
import { useSendMode } from '../composer/submit/send-mode'

/** Whether the agent will find what has no commit yet. `isForWorktree`: it is about a new worktree. */
export function ChangesHint({ isForWorktree }: { isForWorktree: boolean }) {
  const { t } = useI18n()
  const mode = useSendMode(useChatContentPlace())
  return t(isForWorktree || mode?.makesWorktrees ? 'chat.parallel.settings.whereWorktreesHint' : 'chat.draftDirtyNotice.tooltip')
}
