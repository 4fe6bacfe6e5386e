import { parseUrl } from '../../../lib/parse-url'
import { isDesktopLocalRuntime } from '../../../runtime/desktop-bridge'
import { getRuntimeKey } from '../../../runtime/endpoint'

/** The desktop shell's element that shows any page beside the application, in a world of its own. */
export type PageView = HTMLElement & {
  src: string
  partition: string
  getURL(): string
  getTitle(): string
  canGoBack(): boolean
  canGoForward(): boolean
  goBack(): void
  goForward(): void
  isLoading(): boolean
  loadURL(url: string): Promise<void>
  reload(): void
  reloadIgnoringCache(): void
  stop(): void
  getWebContentsId(): number
  executeJavaScript(code: string, userGesture: boolean): Promise<unknown>
  setZoomFactor(factor: number): void
  openDevTools(): void
}

/**
 * Pages keep their cookies apart from those of the application, and over a restart. Each server has its own: its agent can read what the
 * user has signed in to there.
 */
function partitionOfServer(): string {
  const own = 'persist:morvalen-browser'
  return isDesktopLocalRuntime() ? own : `${own}-${encodeURIComponent(getRuntimeKey())}`
}

export function createPageView(): PageView {
  const view = document.createElement('webview') as PageView
  view.setAttribute('partition', partitionOfServer())
  // Pages without a background of their own would stand on that of the window, with black text on black in a dark theme.
  view.setAttribute('webpreferences', 'transparent=no')
  view.className = 'flex size-full'
  return view
}

/** What the view answers; `otherwise` while it isn't ready for questions. */
export function askView<Answer>(ask: () => Answer, otherwise: Answer): Answer {
  try {
    return ask()
  } catch {
    return otherwise
  }
}

/** Empty for anything but a page of the web. */
export function webAddress(text: unknown): string {
  const url = typeof text === 'string' ? parseUrl(text) : null
  return url && /^https?:$/.test(url.protocol) ? url.href : ''
}
