/*
 * Selects the project in the settings first, then asks them to jump to its actions.
 */
import { useUIStore } from '../../shell/ui-store'

export function openActionSettings(projectId: string): void {
  const { setSettingsProjectsSelectedId, requestSettingsJump } = useUIStore.getState()
  setSettingsProjectsSelectedId(projectId)
  requestSettingsJump('projects', 'projects.actions')
}
