import { isDesktopLocalRuntime } from './desktop-bridge'
import { detectDevice, normalizeArch, operatingSystem } from './platform'
import { getLocalStorage } from './storage'

export type ClientSurface = 'desktop' | 'vscode' | 'mobile' | 'web'

/** Tells the server which kind of client asks, for example whether there is an update for it. */
export function buildAppDescriptorQuery(surface: ClientSurface, reportUsage: boolean): URLSearchParams {
  const query = new URLSearchParams({
    reportUsage: String(reportUsage),
    deviceClass: detectDevice().deviceType,
    arch: normalizeArch(),
    platform: operatingSystem(),
  })
  const installId = reportUsage && (surface === 'desktop' || surface === 'mobile') ? readInstallId() : ''
  if (installId) query.set('installId', installId)
  const [appType, instanceMode] = describeSurface(surface)
  query.set('appType', appType)
  query.set('instanceMode', instanceMode)
  return query
}

function describeSurface(surface: ClientSurface): [appType: string, instanceMode: string] {
  if (surface === 'desktop') return ['desktop-shell', isDesktopLocalRuntime() ? 'local' : 'remote']
  if (surface === 'vscode') return ['vscode', 'local']
  return surface === 'mobile' ? ['mobile-shell', 'remote'] : ['web', 'unknown']
}

/** A chance text that stays the same for this installation and says nothing about its user. */
export function readInstallId(): string {
  const storage = getLocalStorage()
  const stored = storage.getItem('morvalen.installId')
  if (stored) return stored
  const bytes = crypto.getRandomValues(new Uint8Array(16))
  const created = Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')
  storage.setItem('morvalen.installId', created)
  return created
}
