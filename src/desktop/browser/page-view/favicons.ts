import { isRecord } from '../../../lib/is-record'
import { invokeDesktopCommand } from '../../../runtime/desktop-bridge'
import { originOf } from '../../../runtime/server-address'
import { useFavicons } from '../../../shell/context-panel/favicons'

const mostIcons = 100
/** In letters. */
const longestIcon = 200_000

const fetching = new Set<string>()

/** Some sites show their icon only to those who are signed in, so the shell fetches it as the page would. */
export async function keepFavicon(pageUrl: string, icon: string, webContentsId: number): Promise<void> {
  const origin = originOf(pageUrl)
  if (!origin || fetching.has(origin) || useFavicons.getState().byOrigin.has(origin)) return
  fetching.add(origin)
  const answer = await invokeDesktopCommand('desktop_browser_fetch_favicon', { url: icon, webContentsId }).catch(() => null)
  fetching.delete(origin)
  const dataUrl = isRecord(answer) ? answer.dataUrl : null
  if (typeof dataUrl !== 'string' || !dataUrl.startsWith('data:image/') || dataUrl.length > longestIcon) return
  useFavicons.setState(({ byOrigin }) => ({ byOrigin: new Map([...byOrigin, [origin, dataUrl] as const].slice(-mostIcons)) }))
}
