import { setAgent } from '../../../config/choices/choose-agent'
import { useSelectionStore } from '../../../config/choices/selection-store'
import { useConfigStore } from '../../../config/config-store'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { normalizeShortcutBinding } from '../../../shell/shortcuts/binding'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'

/** Makes it the window's agent. The session comes back to the model and variant that show afterwards, which the agent may have brought. */
export function pickWindowAgent(sessionId: string | null, name: string): void {
  setAgent(name)
  const { currentProviderId: providerId, currentModelId: modelId, currentVariantSelection: { override } } = useConfigStore.getState()
  if (!sessionId || !modelId) return
  const selections = useSelectionStore.getState()
  selections.saveSessionModelSelection(sessionId, providerId, modelId)
  if (override !== undefined) selections.saveAgentModelVariantForSession(sessionId, name, providerId, modelId, override)
}

/** Together with Shift the keys that change the agent step back, unless Shift is one of them. */
export function isPreviousAgentKey(event: Parameters<typeof matchesShortcut>[0]): boolean {
  const binding = readAgentBinding(useUIStore.getState())
  return !binding.includes('shift') && matchesShortcut(event, normalizeShortcutBinding(`shift+${binding}`))
}

function readAgentBinding({ shortcutOverrides }: Pick<ReturnType<typeof useUIStore.getState>, 'shortcutOverrides'>): string {
  return normalizeShortcutBinding(getShortcutBinding('cycle_agent', shortcutOverrides))
}

/** Then Tab does not leave the message field, which has to say so. */
export function useAgentOnTab(): boolean {
  return useUIStore((state) => readAgentBinding(state) === 'tab')
}
