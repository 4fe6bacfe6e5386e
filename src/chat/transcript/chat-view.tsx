/*
 * Shows one chat, either the window's session or a pinned one, and gives each view its own marks
 * publisher, popups and dialogs. Both kinds end in ChatColumn. MainChat takes the timeline switch
 * from the UI store, while PinnedChat holds it and the expanded input in local state and wraps the
 * column in scope, action and input contexts. Through those actions, code inside a pinned chat
 * opens sessions in panel tabs and focuses its own composer.
 */
import { useMemo, useRef, useState } from 'react'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import {
  ChatActionsContext,
  ExpandedInputContext,
  PinnedChatScopeContext,
  type ChatActions,
  type ChatScope,
} from '../../sessions/chat-scope'
import { useFocusWhenAsked } from '../../shell/awaited-focus'
import { composerFieldSelector, focusComposerField } from '../../shell/composer-fields'
import { chatTabInput } from '../../shell/context-panel/context-panel-tabs'
import { useUIStore } from '../../shell/ui-store'
import { useSessionFolder } from '../../sync/sync-hooks'
import { focusForKeys } from '../../ui/finger-at-work'
import { ContextMarksContext, createContextMarkPublisher } from '../quotes/context-marks'
import { ChatDialogProvider } from '../tools/dialog/chat-dialog'
import { PopupProvider } from '../tools/dialog/popup-provider'
import { ChatColumn } from './view/chat-column'

export type ChatViewProps = {
  /** The chat is on screen and takes input. */
  active?: boolean
  /**
   * Also handed on to the tabs that a pinned chat opens, and it keeps a pinned chat from taking
   * the focus when asked.
   */
  readOnly?: boolean
  /** Without one it shows the window's session. */
  pinnedSession?: ChatScope
  /** Opens the draft of a new session when the window shows nothing. */
  autoOpenDraft?: boolean
}

/**
 * PinnedChat is keyed by session, so another pinned session starts with a closed timeline and a
 * collapsed input instead of inheriting them. The marks publisher sits above that key and survives
 * the change.
 */
export function ChatView({ active = true, readOnly = false, pinnedSession, autoOpenDraft = true }: ChatViewProps) {
  const [marks] = useState(createContextMarkPublisher)
  return (
    <ContextMarksContext value={marks}>
      <PopupProvider>
        <ChatDialogProvider>
          {pinnedSession ? (
            <PinnedChat key={pinnedSession.sessionId} {...pinnedSession} active={active} readOnly={readOnly} />
          ) : (
            <MainChat active={active} readOnly={readOnly} autoOpenDraft={autoOpenDraft} />
          )}
        </ChatDialogProvider>
      </PopupProvider>
    </ContextMarksContext>
  )
}

function MainChat(props: { active: boolean; readOnly: boolean; autoOpenDraft: boolean }) {
  const isTimelineOpen = useUIStore((state) => state.isTimelineDialogOpen)
  const setTimelineOpen = useUIStore((state) => state.setTimelineDialogOpen)
  return <ChatColumn {...props} isTimelineOpen={isTimelineOpen} onTimelineOpenChange={setTimelineOpen} />
}

/** Has a timeline and a composer of its own. Sessions that are opened from it get tabs beside it. */
function PinnedChat({ sessionId, directory: openedIn, active, readOnly }: ChatScope & { active: boolean; readOnly: boolean }) {
  const directory = useSessionFolder(sessionId, openedIn)
  const rootRef = useRef<HTMLDivElement>(null)
  const [isTimelineOpen, setTimelineOpen] = useState(false)
  const [expanded, setExpanded] = useState(false)
  // A new object on each render would make all readers of the context render again.
  const scope = useMemo(() => ({ sessionId, directory }), [sessionId, directory])
  const expandedInput = useMemo(() => ({ expanded, setExpanded }), [expanded])
  const actions = useMemo(
    (): ChatActions => ({
      pinned: true,
      openSession(id, place) {
        // A session that comes without a place opens in this chat's directory. When there is no
        // panel directory, the call does nothing.
        const panel = getChatDirectory()
        if (panel) useUIStore.getState().openContextPanelTab(panel, { ...chatTabInput(id), targetDirectory: place ?? directory, readOnly })
      },
      openTimelineDialog: () => setTimelineOpen(true),
      // Searches below this chat's own root at the time of the call, so that a composer of another
      // chat on screen is not picked.
      focusInput: () => focusComposerField(rootRef.current?.querySelector<HTMLElement>(composerFieldSelector)),
    }),
    [directory, readOnly],
  )
  useFocusWhenAsked('chat', active && !readOnly, () => focusForKeys({ focus: actions.focusInput }))
  return (
    <PinnedChatScopeContext value={scope}>
      <ChatActionsContext value={actions}>
        <ExpandedInputContext value={expandedInput}>
          <ChatColumn {...{ rootRef, active, readOnly, isTimelineOpen }} autoOpenDraft={false} onTimelineOpenChange={setTimelineOpen} />
        </ExpandedInputContext>
      </ChatActionsContext>
    </PinnedChatScopeContext>
  )
}
