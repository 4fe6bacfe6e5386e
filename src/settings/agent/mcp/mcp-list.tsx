/*
 * Shows the configured servers as rows with a status dot, a masked description and a delete
 * action, and above them the draft of a new one if there is any. Servers and their status come
 * from `useMcpServers`; the draft and the selection come from the shared store, which
 * `chooseMcpServer` and `startMcpDraft` change. Deleting goes through `useMcpDeletion`, whose
 * dialog has to be drawn here for its question to appear.
 */
import { useMcpConfigStore } from '../../../config/catalogues/mcp-config-store'
import type { McpServerConfig } from '../../../config/catalogues/mcp-servers'
import { useI18n } from '../../../i18n/i18n-provider'
import { BrowseCatalogButton } from '../../../kit/settings/browse-catalog-button'
import { maskSecrets } from '../../../lib/mask-secrets'
import { ItemList } from '../kit/lists/item-list'
import { toDraftRow } from '../kit/lists/item-row'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { chooseMcpServer, startMcpDraft } from './mcp-selection'
import { McpStatusDot } from './mcp-status'
import { useMcpDeletion } from './use-mcp-deletion'
import { useMcpServers } from './use-mcp-servers'

export function McpServersList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  // The two failures are kept apart: `statusError` only reaches the dots, so the rows stay
  // readable, while `hasFailed` concerns the list as a whole.
  const { servers, statusOf, statusError, isLoading, hasFailed, problem, onRetry } = useMcpServers(directory)
  const draft = useMcpConfigStore((state) => state.mcpDraft)
  const selected = useMcpConfigStore((state) => state.selectedMcpName)
  const { askToDelete, dialog } = useMcpDeletion(directory)

  const choose = (name: string) => {
    // The store is changed before `onItemSelect` is called, so that whatever it leads to finds the
    // new selection there.
    chooseMcpServer(name)
    onItemSelect?.()
  }
  // Commands and URLs can both carry keys, so both pass through `maskSecrets` before they are
  // shown. A URL goes in as a list of one.
  const describe = (server: McpServerConfig) => maskSecrets(server.type === 'local' ? (server.command ?? []) : [server.url ?? ''])
  const stored = servers.map((server) => ({
    name: server.name,
    description: describe(server),
    marker: (
      <McpStatusDot
        status={statusOf(server.name)}
        isEnabled={!server.disabled}
        isForbidden={server.isForbidden}
        hasFailed={statusError !== null}
      />
    ),
    isOfProject: server.scope === 'project',
    isMuted: server.disabled || server.isForbidden,
    actions: [
      {
        label: t('settings.common.actions.delete'),
        icon: 'delete-bin' as const,
        isDestructive: true,
        onSelect: () => askToDelete(server),
      },
    ],
  }))
  // The store holds a single draft, so this section has one row or none.
  const begun = draft ? [toDraftRow(draft, t('settings.mcp.page.newTitle'))] : []
  return (
    <>
      <ItemList
        title={t('settings.page.mcp.title')}
        add={{
          label: t('settings.mcp.sidebar.actions.addServerTitle'),
          // Adding twice doesn't start afresh: a draft already in the store is kept and chosen
          // again.
          onAdd() {
            startMcpDraft()
            onItemSelect?.()
          },
        }}
        header={
          <>
            <SettingsProjectSelector />
            <BrowseCatalogButton />
          </>
        }
        sections={[{ items: begun }, { items: stored }]}
        // Where a choice leads on, nothing is chosen yet.
        selected={onItemSelect ? null : selected}
        onSelect={choose}
        isLoading={isLoading}
        hasFailed={hasFailed}
        problem={problem}
        onRetry={onRetry}
        empty={onItemSelect && { icon: 'server', title: t('settings.mcp.grid.empty'), description: t('settings.mcp.grid.emptyHint') }}
      />
      {dialog}
    </>
  )
}
