import { useEffect, useRef } from 'react'
import { abortSessionRun } from '../../sessions/sending/abort-session-run'
import { findChatInput, focusChatInput, useExpandedInput } from '../../sessions/chat-scope'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useChatShortcut } from '../../sessions/use-chat-shortcut'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import { getSessionStatusType } from '../../sync/sync-reads'
import { isPreviousAgentKey } from '../../kit/pickers/agents/pick-agent'
import { findShownChoice } from '../../kit/pickers/shown-choices'

/** What shortcuts do for the message that is being written. Called by each composer that is on screen. */
export function useComposerShortcuts(): void {
  const isLeaving = useWayOut()
  const { expanded, setExpanded } = useExpandedInput()
  useChatShortcut('expand_input', () => !useUIStore.getState().isMobile && setExpanded(!expanded))
  useShortcutActions({
    focus_input: goToField,
    abort_run: stopRun,
    open_model_selector: (event) => findShownChoice(event)?.togglePicker() ?? false,
    cycle_agent(event) {
      if (!isInAgentComposer(event) || isLeaving(event) || leadsToPanel(event)) return false
      return findShownChoice(event)?.cycleAgent(isPreviousAgentKey(event) ? -1 : 1) ?? false
    },
    cycle_thinking_variant: (event) => findShownChoice(event)?.cycleVariant() ?? false,
    cycle_favorite_model_forward: (event) => findShownChoice(event)?.stepFavorite(1) ?? false,
    cycle_favorite_model_backward: (event) => findShownChoice(event)?.stepFavorite(-1) ?? false,
  })
}

function goToField(): void {
  if (!findChatInput()?.closest('[inert]')) return focusChatInput()
  showChat(getChatDirectory() ?? '')
  requestAnimationFrame(focusChatInput)
}

/** A side conversation keeps the agent that it began with. */
function isInAgentComposer({ target }: Event): boolean {
  return target instanceof Element && target.closest('[data-chat-input="true"]') !== null && !target.closest('[data-btw-composer="true"]')
}

function stopRun(): boolean {
  const { currentSessionId } = useSessionUiStore.getState()
  const status = currentSessionId && getSessionStatusType(currentSessionId)
  if (!currentSessionId || !status || status === 'idle') return false
  abortSessionRun(currentSessionId, { isByUser: true })
  return true
}

// ---- the way out of the field

/** Tab changes the agent, and would hold the keyboard in the editor for good: straight after Escape it moves the focus. */
function useWayOut(): (event: KeyboardEvent) => boolean {
  const followsEscape = useRef(false)
  useEffect(() => {
    const stopped = new AbortController()
    const options = { capture: true, signal: stopped.signal }
    const note = ({ key }: KeyboardEvent) => {
      if (key !== 'Tab' && key !== 'Shift') followsEscape.current = key === 'Escape'
    }
    window.addEventListener('keydown', note, options)
    window.addEventListener('focusin', () => (followsEscape.current = false), options)
    return () => stopped.abort()
  }, [])
  return ({ key }) => key === 'Tab' && followsEscape.current
}

/** What the agent asks, and dictated words on their way: Tab is the keyboard's way there, with Shift for what stands above the text. */
const reachable = '[data-composer-panel], [data-dictation-strip]:not([inert])'

function leadsToPanel(event: KeyboardEvent | undefined): boolean {
  if (event?.key !== 'Tab' || !(event.target instanceof Element)) return false
  const { target, shiftKey } = event
  const panels = target.closest('[data-composer-bound]')?.querySelectorAll(reachable) ?? []
  return [...panels].some((panel) => Boolean(target.compareDocumentPosition(panel) & Node.DOCUMENT_POSITION_PRECEDING) === shiftKey)
}
