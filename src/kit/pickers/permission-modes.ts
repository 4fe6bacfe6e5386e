import { useRoutingStore } from '../../config/models/routing-store'
import type { PermissionMode } from '../../contract/permissions'
import { translateNow } from '../../i18n/translate-now'
import { useUIStore } from '../../shell/ui-store'
import { usePermissionStore } from '../../sync/requests/permission-store'
import { toast } from '../../ui/toast'

/** The mode to give a new session; null when it needs none of its own. */
export function resolveNewSessionPermissionMode(
  chosen: PermissionMode | null | undefined,
  defaultMode: PermissionMode,
): PermissionMode | null {
  if (chosen) return chosen
  const { available, classifier } = useRoutingStore.getState()
  return defaultMode === 'auto' || (defaultMode === 'safety' && available && classifier?.effective) ? defaultMode : null
}

/** `chosen`: by the user, for this session. Never rejects: then the agent asks. */
export async function applyNewSessionPermissionMode(sessionId: string, chosen?: PermissionMode): Promise<void> {
  const mode = resolveNewSessionPermissionMode(chosen, useUIStore.getState().permissionDefaultMode)
  if (!mode) return
  await usePermissionStore
    .getState()
    .setSessionMode(sessionId, mode)
    .catch((error: unknown) => console.warn('Failed to apply the permission mode to the new session:', error))
}

const fromCareful: readonly PermissionMode[] = ['ask', 'safety', 'auto']

/** What is made of sessions does nothing unasked that one of them would ask for, nor what a new one would. */
export function resolveCopyPermissionMode(...sourceIds: string[]): PermissionMode {
  const ofSources = sourceIds.map((id) => usePermissionStore.getState().getSessionMode(id))
  const ofNew = resolveNewSessionPermissionMode(null, useUIStore.getState().permissionDefaultMode) ?? 'ask'
  return fromCareful.find((one) => ofSources.includes(one) || one === ofNew)!
}

/** Answers whether that could be done. If not, the user is told. */
export async function setSessionPermissionMode(sessionId: string, mode: PermissionMode): Promise<boolean> {
  try {
    await usePermissionStore.getState().setSessionMode(sessionId, mode)
    return true
  } catch {
    toast.error(translateNow('chat.chatInput.toast.togglePermissionAutoAcceptFailed'))
    return false
  }
}
