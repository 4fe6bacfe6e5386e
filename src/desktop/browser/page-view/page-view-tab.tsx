/*
 * Ties one browser tab's page to React: a PageTab object is made once and holds the page element
 * and its state, while the components draw what that state says. Commands from the toolbar go to
 * the PageTab, events of the page change its store, and the store brings about the next render.
 * The page element is put into the document by hand in a layout effect, before the passive effect
 * that begins the tab and registers it for agents. Notices and the new tab page lie over the page,
 * which stays mounted and is merely made invisible.
 */
import { useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useStore } from 'zustand'
import { useI18n } from '../../../i18n/i18n-provider'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import { previewUrlHost } from '../../../shell/context-panel/preview-urls'
import { useUIStore } from '../../../shell/ui-store'
import { IconButton } from '../../../ui/icon-button'
import { leaveFocusToWriter } from '../../../ui/leave-focus'
import { LoadFailure } from '../../../ui/load-failure'
import { registerLiveTab } from '../../agent/live-tabs'
import { createWorkInPage } from '../../agent/work-in-page'
import { AnnotateButton } from '../../annotate/annotate-button'
import { isOfWrongMachine, openDevTunnelUrl } from '../dev-tunnels'
import { recordVisit } from '../history/browser-history'
import { NewTabPage } from '../new-tab/new-tab-page'
import { ObstacleNotice } from '../obstacle-notice'
import { findObstacle } from '../reachable-address'
import type { BrowserTabPlace } from '../tab-place'
import { BrowserToolbar } from '../toolbar/browser-toolbar'
import { DeviceBar } from '../toolbar/device-bar'
import { PageMenu } from '../toolbar/page-menu'
import { useAddressMark } from '../toolbar/use-address-mark'
import { useOpenRequests } from '../use-open-requests'
import type { Viewport } from '../viewports'
import { keepFavicon } from './favicons'
import { PageTab } from './page-tab'

/** Of an address. Pages may write megabytes into theirs, and the window has little room to remember things. */
const longestKept = 8_000

/** Lives as long as the view. */
function usePageTab({ panel, directory, tabId, initialUrl, ownerSessionId, visible }: BrowserTabPlace): PageTab {
  // The initializer runs for the first render alone, so these callbacks keep the folder, tab id
  // and owner they were made with. Later props don't reach them.
  const [tab] = useState(
    () =>
      new PageTab({
        initialUrl,
        onVisit(url, title) {
          // An address of 8,000 characters is still kept, one of 8,001 is not. The limit holds for
          // this line only, not for the history below.
          if (url.length <= longestKept) useUIStore.getState().setBrowserTabAddress(panel, tabId, url)
          // A page is reported more than once: on arrival with an empty title, then again when its
          // title is known. Tabs that a session owns leave no trace in the history.
          if (ownerSessionId === null) recordVisit(directory, url, title)
        },
        // May take a while. PageTab shows the result only if no later load, stop or close has
        // overtaken it.
        findPage: (url) => openDevTunnelUrl(url, directory),
        isMistaken: (url) => isOfWrongMachine(url, directory),
        onIcon: (url, icon, webContentsId) => void keepFavicon(url, icon, webContentsId),
      }),
  )
  useEffect(() => {
    // Has to come first: the cleanup below closes the tab, and a closed tab ignores the events of
    // its view. When the effect runs again for the same tab, this gives it a fresh signal, which
    // whatever is created next can read.
    tab.begin()
    const live = { work: createWorkInPage(tab), readTitle: () => tab.state.getState().title }
    const leave = registerLiveTab(contextPanelDirectoryKey(panel), tabId, live)
    return () => {
      leave()
      tab.close()
    }
  }, [tab, panel, tabId])
  // More than a note: coming into view can also resume the attempts to load a page that had been
  // paused.
  useEffect(() => tab.setSeen(visible), [tab, visible])
  const isElsewhere = contextPanelDirectoryKey(useChatDirectory() ?? '') !== contextPanelDirectoryKey(panel)
  useEffect(() => {
    // Nothing on the screen could stop the sound. Agents go on working in their own pages.
    if (isElsewhere && ownerSessionId === null) tab.pausePlayers()
  }, [tab, isElsewhere, ownerSessionId])
  return tab
}

/** A page in the desktop shell: the user has all tools for it, and agents can work in it. */
export function PageViewTab(place: BrowserTabPlace) {
  const tab = usePageTab(place)
  const { panel, directory, tabId, ownerSessionId, visible } = place
  const { t } = useI18n()
  const { url, isLoading, failure, canGoBack, canGoForward, viewport, hasDeviceBar, colorScheme, zoom } = useStore(tab.state)
  const mark = useAddressMark(directory, url)
  // Without `isFramed` only loopback addresses can meet an obstacle here. It wins over a failure
  // in what is drawn below, so the two never show together.
  const obstacle = url ? findObstacle(url, directory) : null
  // Measured by PageFrame and handed up for the device bar. The setter keeps its identity, so
  // passing it down doesn't set up the frame's observer anew on each render.
  const [scale, setScale] = useState(1)
  const open = (address: string) => void tab.open(address)
  useOpenRequests(panel, tabId, open)

  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <BrowserToolbar
        panel={panel}
        directory={directory}
        address={url}
        mark={mark}
        isVisible={visible}
        canGoBack={canGoBack}
        canGoForward={canGoForward}
        isLoading={isLoading}
        onOpen={open}
        onBack={() => tab.goBack()}
        onForward={() => tab.goForward()}
        onReload={() => (isLoading ? tab.stop() : tab.reload())}
      >
        <AnnotateButton tab={tab} isDisabled={!url || isLoading || failure !== null} />
        <IconButton
          icon="smartphone"
          label={t('contextPanel.browser.deviceToolbar')}
          aria-pressed={hasDeviceBar}
          className="aria-pressed:bg-active aria-pressed:text-foreground"
          onClick={() => tab.state.setState({ hasDeviceBar: !hasDeviceBar, ...(hasDeviceBar && { viewport: null }) })}
        />
        <PageMenu tab={tab} directory={directory} address={url} zoom={zoom} />
      </BrowserToolbar>
      {hasDeviceBar && (
        <DeviceBar
          viewport={viewport}
          onViewportChange={(next) => tab.setViewport(next)}
          colorScheme={colorScheme}
          onColorSchemeChange={(scheme) => void tab.setColorScheme(scheme)}
          scale={scale}
        />
      )}
      <div ref={leaveFocusToWriter} className="relative min-h-0 flex-1">
        <PageFrame tab={tab} viewport={viewport} isShown={url !== '' && !obstacle && !failure} onScale={setScale} />
        <div className="absolute inset-0 bg-background empty:hidden">
          {!url && ownerSessionId === null && <NewTabPage directory={directory} visible={visible} onOpen={open} />}
          {obstacle && <ObstacleNotice obstacle={obstacle} address={url} />}
          {failure && !obstacle && (
            <LoadFailure
              title={
                failure.hasCrashed
                  ? t('contextPanel.browser.crashed.title')
                  : t('contextPanel.browser.failed.title', { url: previewUrlHost(failure.url) })
              }
              onTryAgain={() => tab.reload()}
            >
              {failure.isTriedAgain ? t('contextPanel.browser.failed.starting') : failure.description}
            </LoadFailure>
          )}
        </div>
      </div>
    </div>
  )
}

type PageFrameProps = { tab: PageTab; viewport: Viewport; isShown: boolean; onScale(scale: number): void }

/** Holds the page itself. A device that is larger than the panel is drawn smaller. */
function PageFrame({ tab, viewport, isShown, onScale }: PageFrameProps) {
  // The space there is; `frame` inside it takes the size of the device and carries the view.
  const room = useRef<HTMLDivElement>(null)
  const frame = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => void frame.current?.append(tab.view), [tab])
  useLayoutEffect(() => {
    const fit = () => {
      if (!room.current || !frame.current) return
      const { clientWidth, clientHeight } = room.current
      // A device of 600 by 1000 in a room of 300 by 800 gives min(1, 0.5, 0.8) = 0.5. Small
      // devices are never enlarged, and a room without width counts as 1.
      const scale = viewport && clientWidth > 0 ? Math.min(1, clientWidth / viewport.width, clientHeight / viewport.height) : 1
      const size = viewport ? `width:${viewport.width}px;height:${viewport.height}px` : 'width:100%;height:100%'
      // The shift stands before the scale, so it is half of the unscaled width. With the numbers
      // above, the frame starts at 150, moves left by 300, and shrinks around its centre to fill 0
      // to 300.
      const place = viewport ? `left:50%;transform:translateX(-50%) scale(${scale})` : 'left:0'
      // Replaces the whole inline style, so nothing of the former viewport is left behind.
      frame.current.style.cssText = `${size};${place};transform-origin:top center`
      onScale(scale)
    }
    // Sizes the frame before the first paint; the observer reports only later.
    fit()
    const observer = new ResizeObserver(fit)
    // The room follows the panel and not the frame, so resizing the frame in `fit` doesn't set off
    // the observer again.
    observer.observe(room.current!)
    return () => observer.disconnect()
  }, [viewport, onScale])
  return (
    <div ref={room} className={`absolute inset-0 overflow-hidden ${viewport ? 'bg-active' : ''} ${isShown ? '' : 'invisible'}`}>
      <div ref={frame} className="absolute top-0 bg-[Canvas]" />
    </div>
  )
}
