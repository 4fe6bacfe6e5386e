import { useEffect, useEffectEvent, useState } from 'react'
import { heldPage } from '../../../contract/browser-control'
import { useI18n } from '../../../i18n/i18n-provider'
import { callServer } from '../../../runtime/call-server'
import { originOf, pageOrigin } from '../../../runtime/server-address'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import { hasPendingBrowserNavigation } from '../../../shell/context-panel/pending-browser-navigation'
import { normalizePreviewUrl } from '../../../shell/context-panel/preview-urls'
import { useUIStore } from '../../../shell/ui-store'
import { openExternalLink } from '../../../ui/external-link'
import { IconButton } from '../../../ui/icon-button'
import { leaveFocusToWriter } from '../../../ui/leave-focus'
import { recordVisit } from '../history/browser-history'
import { NewTabPage } from '../new-tab/new-tab-page'
import { ObstacleNotice } from '../obstacle-notice'
import { findObstacle } from '../reachable-address'
import type { BrowserTabPlace } from '../tab-place'
import { BrowserToolbar } from '../toolbar/browser-toolbar'
import { useAddressMark } from '../toolbar/use-address-mark'
import { useOpenRequests } from '../use-open-requests'
import { createVisitedList, step, visit, type VisitedList } from './visited-list'

/** In milliseconds. */
const longestQuestion = 1_500

const readAddress = (text: string | null) => {
  const address = normalizePreviewUrl(text ?? '')
  return address === 'about:blank' ? '' : address
}

/**
 * A page in a frame of this one, for windows in a browser. What happens in the frame nobody learns, so the tab knows only the
 * addresses that it was told.
 */
export function FramedTab({ panel, directory, tabId, initialUrl, visible }: BrowserTabPlace) {
  const { t } = useI18n()
  const [visited, setVisited] = useState<VisitedList>(() => createVisitedList(readAddress(initialUrl)))
  const address = visited.addresses[visited.index] ?? ''
  /** How each address was last loaded again. Null: the tab comes back with it, and is still asking how. */
  const [loads, setLoads] = useState<Readonly<Record<string, FreshLoad | null>>>(() =>
    // Links to sign in are good for one visit, which is the page's own.
    hasPendingBrowserNavigation(contextPanelDirectoryKey(panel), tabId) ? {} : { [address]: null },
  )
  const load = loads[address]
  const reload = () => void findFresh(address).then((fresh) => setLoads((current) => ({ ...current, [address]: fresh })))
  const comeBack = useEffectEvent(() => address && load === null && reload())
  useEffect(() => void comeBack(), [])
  const mark = useAddressMark(directory, address)
  const obstacle = address ? findObstacle(address, directory, { isFramed: true }) : null

  const show = (next: VisitedList) => {
    setVisited(next)
    const url = next.addresses[next.index]
    if (url) useUIStore.getState().setBrowserTabAddress(panel, tabId, url)
  }
  const open = (text: string) => {
    const url = readAddress(text)
    if (!url) return
    recordVisit(directory, url)
    if (url === address) reload()
    show(visit(visited, url))
  }
  useOpenRequests(panel, tabId, open)

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <BrowserToolbar
        panel={panel}
        directory={directory}
        address={address}
        mark={mark}
        isVisible={visible}
        canGoBack={visited.index > 0}
        canGoForward={visited.index < visited.addresses.length - 1}
        onOpen={open}
        onBack={() => show(step(visited, -1))}
        onForward={() => show(step(visited, 1))}
        onReload={reload}
      >
        <IconButton
          icon="external-link"
          label={t('contextPanel.browser.openExternal')}
          disabled={!address || (obstacle !== null && obstacle !== 'insecure')}
          onClick={() => void openExternalLink(address)}
        />
      </BrowserToolbar>
      <div ref={leaveFocusToWriter} className="min-h-0 flex-1">
        {obstacle && <ObstacleNotice obstacle={obstacle} address={address} />}
        {!address && <NewTabPage directory={directory} visible={visible} onOpen={open} />}
        {address && !obstacle && load !== null && (
          <iframe
            key={`${address} ${load?.time}`}
            title={t('contextPanel.browser.frameTitle')}
            src={load?.src ?? address}
            sandbox={sandboxFor(address)}
            className="size-full border-0 bg-[Canvas]"
          />
        )}
      </div>
    </div>
  )
}

type FreshLoad = { src: string; time: number }

/**
 * Simple web servers don't say how long a page holds, so browsers guess, and would go on showing it as it was before an edit. A frame of
 * another origin can't be told to ask again; an address that is new can't come out of the cache. Only there: servers that are asked each time
 * may know a page by nothing but its exact address.
 */
async function findFresh(address: string): Promise<FreshLoad> {
  const time = Date.now()
  const question = { method: 'POST', body: { url: address }, signal: AbortSignal.timeout(longestQuestion) }
  const { isHeld } = await callServer('/api/dev-servers/held', heldPage, question).catch(() => ({ isHeld: false }))
  const url = new URL(address)
  if (isHeld) url.search += `${url.search ? '&' : '?'}_=${time}`
  return { src: url.href, time }
}

/** A page of the application's own server could otherwise reach out of its frame and do whatever the person can. */
function sandboxFor(address: string): string {
  const rights = 'allow-scripts allow-forms allow-popups'
  return originOf(address) === pageOrigin() ? rights : `${rights} allow-same-origin`
}
