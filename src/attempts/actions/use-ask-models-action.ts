import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageRecord } from '../../runtime/opencode/records'
import { useMultiRunIndex } from '../../sessions/attempts/run-index'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useProjectOfDirectory } from '../../sessions/projects/use-project-of-directory'
import type { MessageAction } from '../../shell/chat/message-actions'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { useSessionHistorySnapshot } from '../../sync/sync-hooks'
import { readSessionMessages } from '../../sync/sync-reads'
import { useAskedChat } from './asked-chat'

/** On the first prompt of a chat that is no attempt itself. */
export function useAskModelsAction({ id, role, sessionID }: MessageRecord): MessageAction | null {
  const { t } = useI18n()
  const session = useGlobalSessions(({ entityById }) => entityById.get(sessionID))
  const hasProject = useProjectOfDirectory(session?.directory ?? '') !== null
  // Of a long chat only the latest part may be there.
  const { complete: isWhole } = useSessionHistorySnapshot(sessionID, session?.directory)
  const isInRun = useMultiRunIndex().runKeyBySessionId.has(sessionID)
  if (role !== 'user' || !session || session.parentID || isInRun || readMorvalenMetadata(session).kind) return null
  // A space has no worktrees: they would write over each other's work.
  if (spaceIdOfDirectory(session.directory) !== null) return null
  const isFirst = isWhole && readSessionMessages(sessionID).find((message) => message.role === 'user')?.id === id
  if (!isFirst || !hasProject) return null
  return {
    id: 'ask-models',
    label: t('multirun.ask.action'),
    icon: 'git-fork',
    onSelect: () => useAskedChat.setState({ asked: { session, promptId: id } }),
  }
}
