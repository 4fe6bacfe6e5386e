import { writeHostGlobal } from '../../../runtime/host-globals'

// Windows are tabs here. What the shell puts on a new window waits in local storage under the number in its address.

export type NewWindow = {
  apiBaseUrl: string
  clientToken?: string
  requestHeaders?: Record<string, string>
  relayHostId?: string
}

const keyOfTab = 'morvalen.host.window'

export function openHostWindow(path: string, endpoint: NewWindow): void {
  const key = `morvalen.host.window.${Date.now()}`
  localStorage.setItem(key, JSON.stringify(endpoint))
  const address = new URL(path, location.origin)
  address.searchParams.set('host', 'desktop')
  address.searchParams.set('window', key)
  if (!window.open(address)) throw new Error('The browser refused to open a window')
}

/** Gives this tab the server it was opened for. False for the main window. */
export function takeOverWindow(): boolean {
  const asked = new URLSearchParams(location.search).get('window')
  if (asked) sessionStorage.setItem(keyOfTab, asked)
  const handed = localStorage.getItem(sessionStorage.getItem(keyOfTab) ?? '')
  if (!handed) return false
  injectEndpoint(JSON.parse(handed) as NewWindow)
  writeHostGlobal('__MORVALEN_EXPLICIT_RUNTIME__', true)
  return true
}

export function injectEndpoint({ apiBaseUrl, clientToken, requestHeaders, relayHostId }: NewWindow): void {
  writeHostGlobal('__MORVALEN_API_BASE_URL__', apiBaseUrl)
  writeHostGlobal('__MORVALEN_CLIENT_TOKEN__', clientToken)
  writeHostGlobal('__MORVALEN_RUNTIME_HEADERS__', requestHeaders)
  writeHostGlobal('__MORVALEN_RELAY_HOST_ID__', relayHostId)
}
