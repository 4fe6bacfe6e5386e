import { applyDefaultModelAgentSelection } from '../../config/choices/apply-defaults'
import { followsDefaults } from '../../config/choices/session-defaults'
import { useConfigStore } from '../../config/config-store'
import { updateDesktopSettings } from '../../runtime/settings/settings-record'

type Defaults = {
  /** "provider/model"; empty: OpenCode's own. */
  defaultModel?: string
  defaultVariant?: string
  defaultAgent?: string
}

/** What new sessions begin with. The one being written takes it over, unless the user has chosen something for it. */
export function changeSessionDefaults(change: Defaults): void {
  const { defaultModel, defaultVariant, defaultAgent } = change
  useConfigStore.setState({
    ...(defaultModel !== undefined && { settingsDefaultModel: defaultModel || undefined }),
    ...(defaultVariant !== undefined && { settingsDefaultVariant: defaultVariant || undefined }),
    ...(defaultAgent !== undefined && { settingsDefaultAgent: defaultAgent || undefined }),
  })
  if (followsDefaults(useConfigStore.getState())) applyDefaultModelAgentSelection()
  void updateDesktopSettings(change)
}
