import { translateNow } from '../../i18n/translate-now'
import { isTerminalElement } from '../../ui/terminal-element'
import { isTextEntryTarget } from '../../ui/text-entry'
import { toast } from '../../ui/toast'
import { isChatRowNarrow, openInSight } from '../show-chat'
import { useUIStore } from '../ui-store'
import { contextPanelDirectoryKey } from './context-panel'

/**
 * Whether a panel that opens now may take away what somebody types into, and what they type next would go elsewhere. The message stays
 * in sight unless panels lie over the chat. What happens in a frame nobody knows here.
 */
export function isWriting(): boolean {
  const { activeElement: element } = document
  if (!element || !(isTextEntryTarget(element) || isTerminalElement(element) || element.matches('iframe, webview'))) return false
  const isMessage = element.closest('[data-chat-input="true"]') !== null && !element.closest('[data-chat-column="pinned"]')
  return !isMessage || isChatRowNarrow()
}

/** For what has opened behind all else. */
export function offerPanel(name: string, open: () => void): void {
  const action = { label: translateNow('contextPanel.offer.open'), onClick: () => openInSight(open) }
  toast.info(translateNow('contextPanel.offer.title', { name }), { action })
}

/** `shown`: the folder whose panels are on screen. `isOfOther`: they stand beside another session than the agent's. */
type Place = { directory: string; shown: string | undefined; isOfOther: boolean }

/**
 * Opens a panel that the agent wants the user to see. Whoever writes, or is at another session, goes on doing so: the new one then only
 * gets its tab, and is offered. On phones it would cover everything, whatever the user is at, so there it is only offered, too. In a
 * folder that is not on screen it is in nobody's way, and waits there.
 */
export function showForAgent(name: string, { directory, shown, isOfOther }: Place, open: (options: { reveal: boolean }) => void): void {
  const isInSight = contextPanelDirectoryKey(directory) === contextPanelDirectoryKey(shown ?? '')
  const reveal = !useUIStore.getState().isMobile && !(isInSight && (isOfOther || isWriting()))
  open({ reveal })
  if (isInSight && !reveal) offerPanel(name, () => open({ reveal: true }))
}
