import { useI18n } from '../../i18n/i18n-provider'
import { PageProblem } from '../../kit/settings/page-problem'
import { useSettingsDirectory } from '../../settings/agent/kit/settings-directory'
import { useMcpServers } from '../../settings/agent/mcp/use-mcp-servers'
import { useUIStore } from '../../shell/ui-store'
import { FullPage } from '../../ui/full-page'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { type CatalogEntry, catalogEntries } from './catalog-entries'
import { CatalogList } from './catalog-list'
import { type EntryState, isServerOf } from './catalog-servers'
import { useCatalogStore } from './catalog-store'
import { EntryPage } from './entry-page'

const showList = () => useCatalogStore.setState({ openId: null })

/** Tools for the agent that are set up in one step, in the place of the chat. */
export function IntegrationsCatalogView() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const openId = useCatalogStore((state) => state.openId)
  const { servers, statusOf, statusError, isLoading, hasFailed, problem, onRetry } = useMcpServers(directory)

  const stateOf = (entry: CatalogEntry): EntryState => {
    const server = servers.find(({ name }) => name === entry.id)
    if (server) return isServerOf(entry, server) ? { kind: 'installed', server, status: statusOf(entry.id), statusError } : { kind: 'taken' }
    return { kind: isLoading || hasFailed ? 'unknown' : 'absent' }
  }
  const open = catalogEntries.find(({ id }) => id === openId)
  return (
    <FullPage
      key={openId}
      title={open?.name ?? t('integrationsCatalog.page.title')}
      backLabel={t(open ? 'integrationsCatalog.page.all' : 'integrationsCatalog.page.close')}
      isBackFocused
      onLeave={() => (open ? showList() : useUIStore.getState().setIntegrationsCatalogOpen(false))}
    >
      <ScrollableOverlay outerClassName="min-h-0 grow">
        <div className="flex flex-col px-2 pt-1 pb-[calc(2rem+var(--mv-safe-area-bottom,0px))]">
          {hasFailed && <PageProblem text={problem ?? t('integrationsCatalog.page.serversUnread')} onRetry={onRetry} />}
          {open ? <EntryPage entry={open} state={stateOf(open)} directory={directory} /> : <CatalogList stateOf={stateOf} directory={directory} />}
        </div>
      </ScrollableOverlay>
    </FullPage>
  )
}
