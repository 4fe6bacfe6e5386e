/*
 * Asks before a server is deleted. `askToDelete` only opens the dialog; the deletion itself is in
 * `run`, which hands `deleteItem` the key of the server's unsaved changes along with the work to
 * do.
 */
import { type ReactNode } from 'react'
import { useMcpConfigStore } from '../../../config/catalogues/mcp-config-store'
import type { McpServerConfig } from '../../../config/catalogues/mcp-servers'
import { useI18n } from '../../../i18n/i18n-provider'
import { joinSentences } from '../../../i18n/join-sentences'
import { describeInterruption } from '../kit/editing/interruption'
import { deleteItem, itemEditsKey } from '../kit/editing/item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { mcpEditsOf } from './mcp-selection'

/** Draw `dialog` somewhere. */
export function useMcpDeletion(directory: string | null): { askToDelete: (server: McpServerConfig) => void; dialog: ReactNode } {
  const { t } = useI18n()
  const { ask, dialog } = useItemDialog()
  const askToDelete = ({ name, scope }: McpServerConfig) =>
    ask({
      kind: 'remove',
      title: t('settings.mcp.page.deleteDialog.title', { name }),
      description: joinSentences([t('settings.mcp.page.deleteDialog.description'), describeInterruption(t)]),
      action: t('settings.common.actions.delete'),
      async run() {
        await deleteItem(itemEditsKey(mcpEditsOf(directory, name)), async () => {
          // The scope goes along because the user and the project can each have a server of this
          // name.
          const result = await useMcpConfigStore.getState().deleteMcp(name, directory, scope)
          // Throwing lets `deleteItem` see that the deletion failed, and skips the report below.
          if (!result.ok) throw new Error(result.message)
          tellWriteResult(result, t)
        })
      },
    })
  return { askToDelete, dialog }
}
