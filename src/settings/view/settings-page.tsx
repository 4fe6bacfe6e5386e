import { useSyncExternalStore } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { getRuntimeKey, onRuntimeEndpointChanged } from '../../runtime/endpoint'
import { useSettingsPages } from '../../shell/settings-pages'
import { ErrorBoundary } from '../../ui/error-boundary'
import { LateView } from '../../ui/late-view'
import { Placeholder } from '../../ui/placeholder'
import type { SettingsPageEntry } from '../page-registry'

// A page and the list beside it. Both are made anew after a change of server: what was loaded or half typed belongs to the one that
// the window has left.

type PageListProps = { page: SettingsPageEntry; onItemSelect?: () => void }

export function PageList({ page: { slug }, onItemSelect }: PageListProps) {
  const load = useSettingsPages((pages) => pages[slug]?.loadList)
  return <ErrorBoundary key={`${slug} ${useRuntimeKey()}`}>{load && <LateView load={load} props={{ onItemSelect }} />}</ErrorBoundary>
}

/** `visit`: with another one the page begins anew. */
export function PageContent({ page: { slug }, visit }: { page: SettingsPageEntry; visit: number }) {
  const load = useSettingsPages((pages) => pages[slug]?.load)
  return <ErrorBoundary key={`${slug} ${visit} ${useRuntimeKey()}`}>{load && <LateView load={load} props={{}} />}</ErrorBoundary>
}

function useRuntimeKey(): string {
  return useSyncExternalStore(onRuntimeEndpointChanged, getRuntimeKey)
}

/** For links to what only other devices have. */
export function MissingPage() {
  const { t } = useI18n()
  return (
    <Placeholder icon="information" title={t('settings.view.unavailable.title')}>
      {t('settings.view.unavailable.description')}
    </Placeholder>
  )
}
