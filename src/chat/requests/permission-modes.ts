import { useRoutingStore } from '../../config/models/routing-store'
import type { PermissionMode } from '../../contract/permissions'
import { translateNow } from '../../i18n/translate-now'
import { usePermissionStore } from '../../sync/requests/permission-store'
import { toast } from '../../ui/toast'

export function nextPermissionMode(mode: PermissionMode, safetyAvailable: boolean): PermissionMode {
  if (mode === 'ask') return safetyAvailable ? 'safety' : 'auto'
  return mode === 'safety' ? 'auto' : 'ask'
}

/** The mode to give a new session; null when it needs none of its own. */
export function resolveNewSessionPermissionMode(
  chosen: PermissionMode | null | undefined,
  defaultMode: PermissionMode,
): PermissionMode | null {
  if (chosen) return chosen
  const { available, classifier } = useRoutingStore.getState()
  return defaultMode === 'auto' || (defaultMode === 'safety' && available && classifier?.effective) ? defaultMode : null
}

type Place = {
  sessionId: string | null | undefined
  isDraftOpen: boolean
  setDraftMode(mode: PermissionMode): void
}

/** For the session or else for the draft. The user is told when that can't be done. */
export async function setPermissionMode(mode: PermissionMode, { sessionId, isDraftOpen, setDraftMode }: Place): Promise<void> {
  if (sessionId) {
    await usePermissionStore.getState().setSessionMode(sessionId, mode).catch(() => {
      toast.error(translateNow('chat.chatInput.toast.togglePermissionAutoAcceptFailed'))
    })
  } else if (isDraftOpen) setDraftMode(mode)
  else toast.error(translateNow('chat.chatInput.toast.openSessionFirst'))
}
