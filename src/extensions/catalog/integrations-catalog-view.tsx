/*
 * Shows either the list of catalog entries or the page of one, depending on openId in the catalog
 * store. useSetUp reads what is installed for the current directory, and readEntryState turns that
 * into a state for each entry that is shown. Going back clears openId first; from the list it
 * closes the catalog.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { PageProblem } from '../../kit/settings/page-problem'
import { useSettingsDirectory } from '../../settings/agent/kit/settings-directory'
import { useUIStore } from '../../shell/ui-store'
import { FullPage } from '../../ui/full-page'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { catalogEntries } from './catalog-entries'
import type { CatalogEntry } from './catalog-entry'
import { CatalogList, showsAll } from './catalog-list'
import { useCatalogStore } from './catalog-store'
import { EntryPage } from './entry-page'
import { readEntryState } from './entry-state'
import { useSetUp } from './use-set-up'

const showList = () => useCatalogStore.setState({ openId: null })

/** Tools for the agent that are set up in one step, in the place of the chat. */
export function IntegrationsCatalogView() {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const openId = useCatalogStore((state) => state.openId)
  // Whoever comes back from an entry finds the list as they left it.
  const [choice, setChoice] = useState(showsAll)
  // What is left in servers is statusOf and statusError, the two that the list and the entry page
  // need to show how a server does.
  const { setUp, isWhole, hasFailed, problem, onRetry, ...servers } = useSetUp(directory)
  // While a list is loading or has failed, isWhole is false and a missing component reads as
  // "unknown" instead of "absent".
  const stateOf = (entry: CatalogEntry) => readEntryState(entry, setUp, isWhole)
  // An id that matches no entry gives undefined, and the list is shown.
  const open = catalogEntries.find(({ id }) => id === openId)
  return (
    <FullPage
      key={openId}
      title={open?.name ?? t('integrationsCatalog.page.title')}
      backLabel={t(open ? 'integrationsCatalog.page.all' : 'integrationsCatalog.page.close')}
      isFocused
      onLeave={() => (open ? showList() : useUIStore.getState().setIntegrationsCatalogOpen(false))}
    >
      <ScrollableOverlay outerClassName="min-h-0 grow">
        <div className="flex flex-col px-page pt-1 pb-[calc(2rem+var(--mv-safe-area-bottom,0px))]">
          {hasFailed && <PageProblem text={problem ?? t('integrationsCatalog.page.serversUnread')} onRetry={onRetry} />}
          {open ? (
            <EntryPage entry={open} state={stateOf(open)} servers={servers} directory={directory} />
          ) : (
            <CatalogList choice={choice} onChoose={setChoice} stateOf={stateOf} servers={servers} directory={directory} />
          )}
        </div>
      </ScrollableOverlay>
    </FullPage>
  )
}
