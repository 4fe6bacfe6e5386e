import { translateNow } from '../../../i18n/translate-now'
import { currentHostId } from '../../../runtime/hosts/current-host'
import { readDesktopHosts } from '../../../runtime/hosts/desktop-hosts'
import { readSplash, sayOnSplash } from './splash'

/** Names the saved server that the window begins with, until it is found or given up. */
export async function showConnecting(until: Promise<unknown>): Promise<void> {
  const { hosts, defaultHostId } = await readDesktopHosts()
  const host = hosts.find(({ id }) => id === (currentHostId() ?? defaultHostId))
  if (!host) return
  const text = translateNow('startup.connecting', { server: host.label })
  let isOver = false
  void until.finally(() => {
    isOver = true
    if (readSplash() === text) sayOnSplash('')
  })
  // The server may have been found meanwhile.
  await Promise.resolve()
  if (!isOver && readSplash() === '') sayOnSplash(text, { withLogo: true })
}
