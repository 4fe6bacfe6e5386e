/*
 * Shows the draft, the configured entries and the plugin files as one list, with a status dot and
 * actions for the stored ones. Choosing and adding change the store through the draft functions,
 * so the list keeps no selection of its own. The optional callback runs after such a change, and
 * its presence also decides whether a choice is marked and whether an empty list explains itself.
 */
import { type PluginEntry, type PluginFile, usePluginsStore } from '../../../config/catalogues/plugins-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { maskSecrets } from '../../../lib/mask-secrets'
import { ItemList } from '../kit/lists/item-list'
import type { ListedItem } from '../kit/lists/item-row'
import { StatusDot } from '../kit/lists/status-dot'
import { choosePlugin, draftId, startPluginDraft } from './plugin-drafts'
import { pluginDisplayName } from './plugin-names'
import { type PluginStatus, usePluginStatuses } from './plugin-status'
import { describeUpdate, runPluginUpdate } from './run-plugin-update'
import { usePluginDeletion } from './use-plugin-deletion'
import { usePlugins } from './use-plugins'

export function PluginsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const { entries, files, isLoading, hasFailed, problem, onRetry } = usePlugins()
  const draft = usePluginsStore((state) => state.draft)
  const selected = usePluginsStore((state) => state.selectedId)
  const { askToDelete, dialog } = usePluginDeletion()
  // One hook call yields a function for all rows, as hooks can't be called in a loop whose length
  // changes.
  const describe = usePluginStatuses()

  // Adds what entries and files have in common. The id serves as the row's name, which onSelect
  // hands back to choosePlugin.
  const listItem = (item: PluginEntry | PluginFile, texts: Pick<ListedItem, 'label' | 'description'>): ListedItem => {
    const status = describe(item)
    // While an update runs its action is left out, so the row can't start it twice.
    const { update, isUpdating } = status
    // A folder may hold anything besides the plugin.
    const isDeletable = !('kind' in item && item.kind === 'package')
    return {
      ...texts,
      name: item.id,
      marker: <PluginDot status={status} />,
      isOfProject: item.scope === 'project',
      actions: [
        ...(update && !isUpdating
          ? [{ label: describeUpdate(update, t), icon: 'refresh' as const, onSelect: () => void runPluginUpdate(item, update, t) }]
          : []),
        ...(isDeletable
          ? [
              {
                label: t('settings.common.actions.delete'),
                icon: 'delete-bin' as const,
                isDestructive: true,
                onSelect: () => askToDelete(item),
              },
            ]
          : []),
      ],
    }
  }
  const items = [
    ...entries.map((entry) => {
      const label = pluginDisplayName(entry.spec)
      return listItem(entry, { label, description: label === entry.spec ? undefined : maskSecrets([entry.spec]) })
    }),
    ...files.map((file) => listItem(file, { label: file.fileName, description: t(`settings.plugins.sidebar.kind.${file.kind}`) })),
  ]
  // An empty spec gives an empty name, so the file name is tried next and then the general title.
  const begun = draft
    ? [{ name: draftId, label: pluginDisplayName(draft.spec) || draft.fileName || t('settings.plugins.dialog.add.title'), isDraft: true }]
    : []
  return (
    <>
      <ItemList
        title={t('settings.page.plugins.title')}
        add={{
          label: t('settings.plugins.sidebar.actions.addTitle'),
          onAdd() {
            // The draft has to exist and be selected before the caller moves on.
            startPluginDraft()
            onItemSelect?.()
          },
        }}
        sections={[{ items: begun }, { items }]}
        // Where a choice leads on, nothing is chosen yet.
        selected={onItemSelect ? null : selected}
        onSelect={(id) => {
          // May also remove a blank draft, and with it the row in the first section.
          choosePlugin(id)
          onItemSelect?.()
        }}
        isLoading={isLoading}
        hasFailed={hasFailed}
        problem={problem}
        onRetry={onRetry}
        empty={
          onItemSelect && { icon: 'plug-2', title: t('settings.plugins.grid.empty'), description: t('settings.plugins.grid.emptyHint') }
        }
      />
      {dialog}
    </>
  )
}

function PluginDot({ status: { tone, label, update } }: { status: PluginStatus }) {
  const { t } = useI18n()
  // News replaces only a success, so an available update can't cover up an error or an unknown
  // state.
  const hasNews = update !== null && tone === 'success'
  return <StatusDot tone={hasNews ? 'info' : tone} label={t(hasNews ? 'settings.plugins.update.available' : label)} />
}
