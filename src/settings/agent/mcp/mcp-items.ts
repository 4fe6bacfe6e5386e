/*
 * Offers adding a server as a settings item of its own, whose `prepare` opens the draft or goes on
 * with it.
 */
import type { SettingsItem } from '../../../shell/settings-pages'
import { startMcpDraft } from './mcp-selection'

export const mcpItems: readonly SettingsItem[] = [
  {
    id: 'mcp.create',
    titleKey: 'settings.mcp.sidebar.actions.addServerTitle',
    descriptionKey: 'settings.mcp.grid.emptyHint',
    keywords: 'model context protocol tools stdio remote json import new create',
    prepare: startMcpDraft,
  },
]
