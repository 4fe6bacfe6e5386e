/*
 * Asks before a plugin is deleted, and deletes it once the user agrees. One dialog serves both
 * entries and files: the kind of item decides its texts, whether a path is shown and which store
 * method runs. The deletion goes through `deleteItem` under the same kind of key that the edit
 * pages use for their changes.
 */
import type { ReactNode } from 'react'
import { type PluginEntry, type PluginFile, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { describeInterruption } from '../kit/editing/interruption'
import { deleteItem, itemEditsKey } from '../kit/editing/item-edits'
import { tellWriteResult } from '../kit/editing/write-result'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { pluginEditsOf } from './plugin-drafts'
import { pluginDisplayName } from './plugin-names'

/** Draw `dialog` somewhere. */
export function usePluginDeletion(): { askToDelete: (item: PluginEntry | PluginFile) => void; dialog: ReactNode } {
  const { t } = useI18n()
  const { ask, dialog } = useItemDialog()
  const askToDelete = (item: PluginEntry | PluginFile) => {
    // Of the two types just files are taken to have `absolutePath`; the test also narrows the type
    // for the lines below.
    const isFile = 'absolutePath' in item
    const text = t(isFile ? 'settings.plugins.deleteDialog.file' : 'settings.plugins.deleteDialog.entry')
    ask({
      kind: 'remove',
      title: t('settings.plugins.deleteDialog.title', { name: isFile ? item.fileName : pluginDisplayName(item.spec) }),
      description: [text, describeInterruption(t)].filter(Boolean).join(' '),
      path: isFile ? item.absolutePath : undefined,
      action: t('settings.common.actions.delete'),
      async run() {
        // Read when the user has agreed, not when the question was asked, so the directory is the
        // one loaded by then.
        const { loadedDirectory, deleteFile, deleteEntry } = usePluginsStore.getState()
        await deleteItem(itemEditsKey(pluginEditsOf(loadedDirectory, item.id)), async () => {
          const result = await (isFile ? deleteFile : deleteEntry)(item.id)
          // Thrown inside the callback, so `deleteItem` sees the failure and no success is told.
          if (!result.ok) throw new Error(result.message ?? t('settings.plugins.toast.deleteFailed'))
          tellWriteResult(result, t)
        })
      },
    })
  }
  return { askToDelete, dialog }
}
