import { applyDefaultModelAgentSelection } from '../../../config/choices/apply-defaults'
import { followsDefaults } from '../../../config/choices/session-defaults'
import { useConfigStore } from '../../../config/config-store'
import { updateSettings } from '../../../runtime/settings/settings-record'
import type { SessionDefaults } from '../../../kit/settings/session-default-rows'

/** What new sessions begin with. The one being written takes it over, unless the user has chosen something for it. */
export function changeSessionDefaults(change: Partial<SessionDefaults>): void {
  const { defaultModel, defaultVariant, defaultAgent } = change
  useConfigStore.setState({
    ...(defaultModel !== undefined && { settingsDefaultModel: defaultModel || undefined }),
    ...(defaultVariant !== undefined && { settingsDefaultVariant: defaultVariant || undefined }),
    ...(defaultAgent !== undefined && { settingsDefaultAgent: defaultAgent || undefined }),
  })
  if (followsDefaults(useConfigStore.getState())) applyDefaultModelAgentSelection()
  void updateSettings(change)
}
