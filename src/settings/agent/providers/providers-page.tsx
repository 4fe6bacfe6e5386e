import { useEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { useEnterpriseMode } from '../../../config/enterprise-policy-store'
import { loadIntegrations } from '../../../config/models/accounts/integrations-store'
import { loadProviders } from '../../../config/models/load-providers'
import { useUIStore } from '../../../shell/ui-store'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { useSettingsDirectory } from '../kit/settings-directory'
import { ConnectPage } from './connect-page'
import { CustomProviderPage } from './custom/custom-provider-page'
import { ProviderPage } from './provider-page'
import { ProvidersGrid } from './providers-grid'
import { useShownProviders } from './use-shown-providers'

/** `isNew`: it has just been made, and there may be something that waited for it. */
export type ProvidersView = { kind: 'grid' | 'connect' | 'custom' } | { kind: 'provider'; id: string; isNew?: boolean }

/** Model providers: all of them, one of them, those that can be connected, and the form for one's own. */
export function ProvidersPage() {
  const [chosen, setView] = useState<ProvidersView>(() => readRequest() ?? { kind: 'grid' })
  // An organisation that decides on providers leaves nothing to connect.
  const isGoverned = useEnterpriseMode()
  const view: ProvidersView = isGoverned && chosen.kind === 'connect' ? { kind: 'grid' } : chosen
  const directory = useSettingsDirectory()
  const providers = useShownProviders()
  useEffect(() => void loadProviders({ directory, source: 'providersPage' }), [directory])
  // Accounts show in the list of providers: when it changes, they may have, too.
  useEffect(() => void loadIntegrations(directory), [directory, providers])

  useEffect(() => {
    clearRequest()
    return useUIStore.subscribe(() => {
      const request = readRequest()
      if (!request) return
      clearRequest()
      setView(request)
    })
  }, [])

  const root = useRef<HTMLDivElement>(null)
  const focusNextStep = () => {
    const find = (selector: string) => root.current?.querySelector<HTMLElement>(selector)
    const next = find('[data-next-step]') ?? find('[data-settings-page-heading]')
    const focus = () => next?.focus({ preventScroll: true })
    focus()
    // A dialog takes the focus to itself a frame after what had it is gone.
    requestAnimationFrame(() => next && document.activeElement?.contains(next) && focus())
  }
  const open = (next: ProvidersView) => {
    // What was pressed is gone with the view it stood in. The dialog would take the focus a moment later.
    flushSync(() => setView(next))
    // The list of what can be connected has given it to its search.
    if (!root.current?.contains(document.activeElement)) focusNextStep()
  }
  const goOn = () => {
    const { activeElement } = document
    // A sign-in may end while the user searches the settings.
    if (!isTextEntryTarget(activeElement) || activeElement?.closest('form')) focusNextStep()
  }
  const showAll = () => open({ kind: 'grid' })
  return (
    <div ref={root} className="h-full">
      {view.kind === 'grid' && <ProvidersGrid onOpen={open} />}
      {view.kind === 'connect' && <ConnectPage onOpen={open} onBack={showAll} />}
      {view.kind === 'provider' && (
        <ProviderPage key={view.id} providerId={view.id} isMadeNow={view.isNew} onOpen={open} onBack={showAll} onConnected={goOn} />
      )}
      {view.kind === 'custom' && <CustomProviderPage onOpen={open} onBack={showAll} />}
    </div>
  )
}

/** What another room has asked for. */
function readRequest(): ProvidersView | null {
  const { settingsProvidersOpenRequested: id, settingsProvidersConnectRequested } = useUIStore.getState()
  if (id !== null) return { kind: 'provider', id }
  return settingsProvidersConnectRequested ? { kind: 'connect' } : null
}

function clearRequest(): void {
  const { setSettingsProvidersConnectRequested, setSettingsProvidersOpenRequested } = useUIStore.getState()
  setSettingsProvidersConnectRequested(false)
  setSettingsProvidersOpenRequested(null)
}
