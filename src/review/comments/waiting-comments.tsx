import type { KeyboardEvent } from 'react'
import { flushSync } from 'react-dom'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { leavePanelForChatInput } from '../../sessions/chat-scope'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { openCommentsKey } from '../../sessions/drafts/open-comments-store'
import { showChat } from '../../shell/show-chat'
import { useChatCoverStore } from '../../sync/activity/chat-cover-store'
import { Button } from '../../ui/button'
import { writesCharacter } from '../../shell/shortcuts/character-key'
import { useCommentTarget } from './inline-comment-controller'

/** As they stand together above the message. */
const commentSources = ['diff', 'file', 'plan', 'file-quote']

/** Where the panel covers the chat, nothing else shows that comments wait for the next message. `directory`: whose panel it is. */
export function WaitingComments({ directory }: { directory: string }) {
  const { t } = useI18n()
  const key = openCommentsKey(useCommentTarget())
  const count = useContextDraftsStore(
    ({ drafts }) => drafts[key]?.filter(({ source, text }) => commentSources.includes(source) && text.trim()).length ?? 0,
  )
  const isChatCovered = useChatCoverStore((state) => state.isCovered)
  if (count === 0 || !isChatCovered) return null
  /** Whoever types on after a comment means the message. Once that is in sight, the window hands it the letter. */
  const uncoverForLetter = ({ nativeEvent }: KeyboardEvent) => {
    // With Option a Mac may mean a shortcut for this panel.
    const isOption = nativeEvent.altKey && !nativeEvent.getModifierState('AltGraph')
    if (nativeEvent.key !== ' ' && writesCharacter(nativeEvent) && !isOption) flushSync(() => showChat(directory))
  }
  return (
    <div
      role="status"
      className="mv-touch-buttons flex shrink-0 items-center gap-2 border-t py-1 ps-3 pe-1.5 text-meta text-muted-foreground"
    >
      <span className="min-w-0 grow">{t(byCount(count, 'inlineComment.waiting.one', 'inlineComment.waiting.many'), { count })}</span>
      <Button data-write-message size="xs" onClick={() => leavePanelForChatInput(directory)} onKeyDown={uncoverForLetter}>
        {t('inlineComment.waiting.write')}
      </Button>
    </div>
  )
}
