import { useConfigStore } from '../../../config/config-store'
import { translateNow } from '../../../i18n/translate-now'
import { useSettingsPages } from '../../../shell/settings-pages'
import { useUIStore } from '../../../shell/ui-store'
import { fetchViewAhead } from '../../../ui/late-view'
import { toast } from '../../../ui/toast'

const noticeId = 'missing-model'

/** Whether there is nothing to choose from before a provider is connected, and a page on which to do that. */
export function useNeedsProvider(): boolean {
  const hasPage = useSettingsPages(({ providers }) => providers !== undefined)
  const hasNone = useConfigStore(({ providers, providersLoaded }) => providersLoaded && providers.length === 0)
  return hasPage && hasNone
}

const elsewhere = new Set<() => boolean>()

/** For agents with providers of their own: `open` answers true when it has shown where these are connected. Answers how to leave. */
export function enterProviderConnection(open: () => boolean): () => void {
  elsewhere.add(open)
  return () => void elsewhere.delete(open)
}

export function openProviderConnection(): void {
  if ([...elsewhere].some((open) => open())) return
  const { setSettingsProvidersConnectRequested, requestSettingsJump } = useUIStore.getState()
  toast.dismiss(noticeId)
  setSettingsProvidersConnectRequested(true)
  requestSettingsJump('providers')
}

/** A message can't be sent. `isAgain`: the user knows already, and is led to where a provider is connected. */
export function showMissingModel({ isAgain = false } = {}): void {
  const { providers, providersLoaded } = useConfigStore.getState()
  if (providersLoaded && providers.length > 0) return void toast.error(translateNow('chat.chatInput.toast.noModelSelected'))
  if (isAgain) return openProviderConnection()
  const page = useSettingsPages.getState().providers
  if (page) void fetchViewAhead(page.load)
  const action = { label: translateNow('chat.modelControls.connectProvider'), onClick: openProviderConnection }
  toast.error(translateNow('chat.chatInput.toast.noProvider'), { id: noticeId, action })
}
