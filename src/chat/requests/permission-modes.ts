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

type Toggle = {
  sessionId: string | null | undefined
  isDraftOpen: boolean
  mode: PermissionMode
  safetyAvailable: boolean
  setDraftMode(mode: PermissionMode): void
}

/** Goes on to the next mode, for the session or else for the draft. The user is told when that can't be done. */
export async function togglePermissionAutoAccept({ sessionId, isDraftOpen, mode, safetyAvailable, setDraftMode }: Toggle): Promise<void> {
  const next = nextPermissionMode(mode, safetyAvailable)
  if (sessionId) {
    await usePermissionStore.getState().setSessionMode(sessionId, next).catch(() => {
      toast.error(translateNow('chat.chatInput.toast.togglePermissionAutoAcceptFailed'))
    })
  } else if (isDraftOpen) setDraftMode(next)
  else toast.error(translateNow('chat.chatInput.toast.openSessionFirst'))
}
