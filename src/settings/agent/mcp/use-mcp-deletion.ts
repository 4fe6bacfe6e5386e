import { type ReactNode } from 'react'
import { useMcpConfigStore } from '../../../config/catalogues/mcp-config-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { describeInterruption } from '../kit/editing/interruption'
import { tellWriteResult } from '../kit/editing/write-result'
import { useItemDialog } from '../kit/lists/item-dialogs'

/** Draw `dialog` somewhere. */
export function useMcpDeletion(directory: string | null): { askToDelete: (name: string) => void; dialog: ReactNode } {
  const { t } = useI18n()
  const { ask, dialog } = useItemDialog()
  const askToDelete = (name: string) => ask({
    kind: 'remove',
    title: t('settings.mcp.page.deleteDialog.title', { name }),
    description: [t('settings.mcp.page.deleteDialog.description'), describeInterruption(t)].filter(Boolean).join(' '),
    action: t('settings.common.actions.delete'),
    async run() {
      const result = await useMcpConfigStore.getState().deleteMcp(name, directory)
      if (!result.ok) throw new Error(t('settings.mcp.page.toast.deleteFailed'))
      tellWriteResult(result, t)
    },
  })
  return { askToDelete, dialog }
}
