import { translateNow } from '../../i18n/translate-now'
import { isTextEntryTarget } from '../../ui/text-entry'
import { toast } from '../../ui/toast'
import { useUIStore } from '../ui-store'

/**
 * Opens a panel that the agent wants the user to see. Whoever writes in a panel goes on doing so: the new one then only gets its tab.
 * On phones it would cover everything, whatever the user is at, so it is offered there.
 */
export function showForAgent(name: string, open: (options: { reveal: boolean }) => void): void {
  const isPhone = useUIStore.getState().isMobile
  const isWriting = isTextEntryTarget(document.activeElement) && document.activeElement?.closest('[data-context-zone]')
  open({ reveal: !isPhone && !isWriting })
  if (!isPhone) return
  const action = { label: translateNow('contextPanel.offer.open'), onClick: () => open({ reveal: true }) }
  toast.info(translateNow('contextPanel.offer.title', { name }), { action })
}
