import { getRuntimeApis } from '../runtime/apis'
import { getDesktopBridge } from '../runtime/desktop-bridge'
import { confirmAppLink } from './app-links'

/** Such links run code in the page or read what lies on the computer; they never leave the application. */
const refusedProtocols = new Set(['javascript:', 'data:', 'blob:', 'vbscript:', 'file:'])

const webProtocols = new Set(['http:', 'https:'])

export function canOpenOutside(text: string): boolean {
  return URL.canParse(text.trim()) && !refusedProtocols.has(new URL(text.trim()).protocol)
}

/**
 * Opens an address outside the application, through whichever host shows this page, and says whether that was done.
 * Addresses of other applications open only when the person agrees.
 */
export async function openExternalLink(text: string): Promise<boolean> {
  if (typeof window === 'undefined' || !canOpenOutside(text)) return false
  const { href, protocol } = new URL(text.trim())
  const isWebAddress = webProtocols.has(protocol)
  if (!isWebAddress && protocol !== 'mailto:' && !(await confirmAppLink(href))) return false

  const apis = getRuntimeApis()
  const editor = apis?.runtime.isVSCode ? apis.vscode : undefined
  if (editor) return succeeds(() => editor.openExternalUrl(href))
  const desktop = getDesktopBridge()
  if (desktop) {
    if (await succeeds(() => desktop.openExternal(href))) return true
    // For anything else a browser window would stay empty.
    if (!isWebAddress) return false
  }
  try {
    window.open(href, '_blank', 'noopener,noreferrer')
    return true
  } catch {
    return false
  }
}

/** An older host may not know the call at all; that, too, is only a no. */
async function succeeds(open: () => unknown): Promise<boolean> {
  try {
    await open()
    return true
  } catch {
    return false
  }
}
