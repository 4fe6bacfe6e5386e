import { parseUrl } from '../../../lib/parse-url'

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

/** Pages keep their cookies apart from those of the application, and over a restart. */
const partition = 'persist:morvalen-browser'

export function createPageView(): PageView {
  const view = document.createElement('webview') as PageView
  view.setAttribute('partition', partition)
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
