import { useSessionUiStore } from '../../sessions/session-ui-store'
import { ChatView, type ChatViewProps } from './chat-view'
import { ChatErrorBoundary } from './view/chat-error-boundary'

/** Where the window puts a chat on screen. A chat that can't be drawn takes nothing else with it. */
export function SessionChatPane(props: ChatViewProps) {
  const { pinnedSession } = props
  const currentSessionId = useSessionUiStore((state) => (pinnedSession ? null : state.currentSessionId))
  return (
    <ChatErrorBoundary sessionId={pinnedSession?.sessionId ?? currentSessionId}>
      <ChatView {...props} />
    </ChatErrorBoundary>
  )
}
