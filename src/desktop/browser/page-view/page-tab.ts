import { createStore } from 'zustand/vanilla'
import { invokeDesktopCommand } from '../../../runtime/desktop-bridge'
import { originOf } from '../../../runtime/server-address'
import { explainFailure } from '../../../sessions/describe-failure'
import { decidePreviewReload, normalizePreviewUrl, type PreviewReloadRun } from '../../../shell/context-panel/preview-urls'
import { forgetDevTunnel, nameThere } from '../dev-tunnels'
import type { Viewport } from '../viewports'
import { nextReloadDelay } from './crash-budget'
import { followNewWindowsScript } from './follow-new-windows'
import { askView, createPageView, type PageView, webAddress } from './page-view'

export type ColorScheme = 'system' | 'light' | 'dark'

export type PageFailure = { url: string; code: number; description: string; hasCrashed: boolean; isTriedAgain: boolean }

export type PageState = {
  /** Empty: the tab has no page yet. */
  url: string
  title: string
  isLoading: boolean
  failure: PageFailure | null
  canGoBack: boolean
  canGoForward: boolean
  viewport: Viewport
  hasDeviceBar: boolean
  colorScheme: ColorScheme
  /** In percent. */
  zoom: number
}

/** As Chromium calls a load that was called off, by another one for instance. */
const aborted = -3
const zoomSteps = [25, 33, 50, 67, 75, 80, 90, 100, 110, 125, 150, 175, 200, 250, 300, 400, 500]
const mostProblems = 20
/** In milliseconds. A page that loads again says so at once. */
const longestRecovery = 5_000
const longestProblem = 500

type PageEvent = Event & {
  url?: unknown
  title?: unknown
  favicons?: unknown
  errorCode?: unknown
  errorDescription?: unknown
  validatedURL?: unknown
  isMainFrame?: unknown
  level?: unknown
  message?: unknown
}

const pausingScript = "for (const player of document.querySelectorAll('audio, video')) player.pause()"

type PageTabOptions = {
  /** Comes back with the window: nobody has asked for it now. */
  initialUrl: string | null
  onVisit(url: string, title: string): void
  onIcon?(url: string, icon: string, webContentsId: number): void
  /** Where this device finds the page. Left out: under its own address. */
  findPage?(url: string): string | Promise<string>
  /** Whether the page that is there is another one than its address means. */
  isMistaken?(url: string): boolean
}

/** A tab of the application's browser: the page itself, and what is known of it. The user and the agent work in the same one. */
export class PageTab {
  readonly view: PageView = createPageView()
  readonly state = createStore<PageState>()(() => ({
    url: '',
    title: '',
    isLoading: false,
    failure: null,
    canGoBack: false,
    canGoForward: false,
    viewport: null,
    hasDeviceBar: false,
    colorScheme: 'system',
    zoom: 100,
  }))
  /** What the page has complained about in its console. */
  problems: string[] = []
  /** The user marks something on the page, which has to stay as it is. */
  isBeingMarked = false
  readonly #options: PageTabOptions
  #closing = new AbortController()
  #isReady = false
  #isSeen = false
  #isRestored: boolean
  #retries: PreviewReloadRun | null = null
  #timer: ReturnType<typeof setTimeout> | undefined
  #crashes: number[] = []
  /** Runs out when a page that has crashed does not even begin to load again. */
  #recovery: ReturnType<typeof setTimeout> | undefined
  /** Where the newest page is found. */
  #awaited: string | Promise<string> | null = null
  /** Where the user is going in the history. */
  #step: 'back' | 'forward' | null = null
  /** The last address that has led to another machine than it means. */
  #mistaken = ''

  constructor(options: PageTabOptions) {
    this.#options = options
    const listeners: Record<string, (event: PageEvent) => void> = {
      'dom-ready': () => this.#becomeReady(),
      'did-start-loading': () => {
        clearTimeout(this.#recovery)
        this.state.setState({ isLoading: true })
      },
      'did-stop-loading': () => this.#settle(),
      'did-navigate': ({ url }) => this.#arrive(url, true),
      'did-navigate-in-page': ({ url, isMainFrame }) => isMainFrame !== false && this.#arrive(url, false),
      'page-title-updated': ({ title }) => typeof title === 'string' && this.#setTitle(title),
      'page-favicon-updated': ({ favicons }) => this.#showIcon(favicons),
      'did-fail-load': (event) => this.#fail(event),
      'render-process-gone': () => this.#recover(),
      'console-message': (event) => this.#noteProblem(event),
    }
    for (const [name, listener] of Object.entries(listeners)) {
      this.view.addEventListener(name, (event) => !this.isClosed && listener(event))
    }
    this.#isRestored = Boolean(options.initialUrl)
    if (options.initialUrl) this.#load(options.initialUrl)
  }

  /** Once its view is part of the window. */
  begin(): void {
    this.#closing = new AbortController()
  }

  get isClosed(): boolean {
    return this.#closing.signal.aborted
  }

  /** The way to its page is still being opened, and the former one is there meanwhile. */
  get isOnItsWay(): boolean {
    return this.#awaited instanceof Promise
  }

  /** Fires when the tab is closed. */
  get closed(): AbortSignal {
    return this.#closing.signal
  }

  close(): void {
    this.#closing.abort()
    clearTimeout(this.#timer)
    clearTimeout(this.#recovery)
  }

  // ---- what is done with it

  /** False for what is no address of the web. */
  open(text: string): boolean {
    this.#isRestored = false
    this.#retries = null
    this.#step = null
    this.#mistaken = ''
    return this.#load(text)
  }

  #load(text: string): boolean {
    const url = normalizePreviewUrl(text)
    if (url === 'about:blank') return false
    clearTimeout(this.#timer)
    clearTimeout(this.#recovery)
    this.state.setState({ url, isLoading: true, failure: null })
    const place = this.#options.findPage?.(url) ?? url
    this.#awaited = place
    if (typeof place === 'string') this.#show(place)
    else void this.#showOnceFound(url, place)
    return true
  }

  #show(address: string): void {
    // A load that fails is told by its event.
    if (this.#isReady) void Promise.resolve(askView(() => this.view.loadURL(address), undefined)).catch(() => {})
    else this.view.setAttribute('src', address)
  }

  async #showOnceFound(url: string, place: Promise<string>): Promise<void> {
    const isWanted = () => this.#awaited === place && !this.isClosed
    try {
      const address = await place
      if (!isWanted()) return
      this.#awaited = address
      this.#show(address)
    } catch (error) {
      if (!isWanted()) return
      this.#awaited = null
      this.#giveUp(url, 0, explainFailure(error))
    }
  }

  reload(): void {
    this.open(this.state.getState().url)
  }

  reloadWithoutCache(): void {
    this.state.setState({ failure: null })
    askView(() => this.view.reloadIgnoringCache(), undefined)
  }

  stop(): void {
    clearTimeout(this.#timer)
    clearTimeout(this.#recovery)
    this.#awaited = null
    askView(() => this.view.stop(), undefined)
    this.state.setState(({ failure }) => ({ isLoading: false, failure: failure && { ...failure, isTriedAgain: false } }))
  }

  goBack(): void {
    this.#step = 'back'
    askView(() => this.view.goBack(), undefined)
  }

  goForward(): void {
    this.#step = 'forward'
    askView(() => this.view.goForward(), undefined)
  }

  setViewport(viewport: Viewport): void {
    this.state.setState({ viewport })
  }

  zoomBy(direction: 1 | -1): void {
    const { zoom } = this.state.getState()
    const next = direction > 0 ? zoomSteps.find((step) => step > zoom) : zoomSteps.findLast((step) => step < zoom)
    this.setZoom(next ?? zoom)
  }

  setZoom(zoom: number): void {
    this.state.setState({ zoom })
    askView(() => this.view.setZoomFactor(zoom / 100), undefined)
  }

  async setColorScheme(colorScheme: ColorScheme): Promise<void> {
    this.state.setState({ colorScheme })
    await this.#command('desktop_browser_set_color_scheme', { colorScheme }).catch(() => {})
  }

  /** Of the site to which this address belongs. */
  async clearData(what: 'cookies' | 'cache', address: string): Promise<void> {
    const place = await (this.#options.findPage?.(address) ?? address)
    await this.#command('desktop_browser_clear_data', { what, origin: originOf(place) })
    this.reloadWithoutCache()
  }

  #command(name: string, args: object): Promise<unknown> {
    return invokeDesktopCommand(name, { webContentsId: this.view.getWebContentsId(), ...args })
  }

  /** In front again, a tab looks whether a server that was away is there by now. */
  setSeen(isSeen: boolean): void {
    this.#isSeen = isSeen
    const { failure } = this.state.getState()
    if (isSeen && failure && this.#retries?.paused) this.#tryAgain(failure)
  }

  pausePlayers(): void {
    void askView(() => this.view.executeJavaScript(pausingScript, false), null)?.catch(() => {})
  }

  // ---- what the page tells

  #becomeReady(): void {
    this.#isReady = true
    void askView(() => this.view.executeJavaScript(followNewWindowsScript, false), null)?.catch(() => {})
    const { zoom, colorScheme } = this.state.getState()
    if (zoom !== 100) askView(() => this.view.setZoomFactor(zoom / 100), undefined)
    if (colorScheme !== 'system') void this.setColorScheme(colorScheme)
  }

  #readPlace() {
    return { canGoBack: askView(() => this.view.canGoBack(), false), canGoForward: askView(() => this.view.canGoForward(), false) }
  }

  #arrive(address: unknown, isNewPage: boolean): void {
    const here = webAddress(address)
    if (!here || (isNewPage && this.#correct(here))) return
    const url = nameThere(here)
    if (isNewPage) {
      this.#step = null
      this.#mistaken = ''
      this.problems = []
      this.#retries = null
    }
    this.state.setState({ url, ...this.#readPlace(), ...(isNewPage && { title: '', failure: null }) })
    this.#options.onVisit(url, this.state.getState().title)
  }

  /** Goes on to the page that was meant, or past it in the history. False where there is nothing to correct. */
  #correct(url: string): boolean {
    if (!this.#options.isMistaken?.(url)) return false
    const { canGoBack, canGoForward } = this.#readPlace()
    if (this.#step === 'back' && canGoBack) this.goBack()
    else if (this.#step === 'forward' && canGoForward) this.goForward()
    // The server's program insists on that name.
    else if (this.#mistaken === url) this.#giveUp(url, -310, 'ERR_TOO_MANY_REDIRECTS')
    else {
      this.#mistaken = url
      this.#load(url)
    }
    return true
  }

  #giveUp(url: string, code: number, description: string): void {
    this.state.setState({ isLoading: false, failure: { url, code, description, hasCrashed: false, isTriedAgain: false } })
  }

  #settle(): void {
    this.state.setState({ isLoading: false, ...this.#readPlace() })
    const { failure, url } = this.state.getState()
    const title = askView(() => this.view.getTitle(), '')
    if (!failure && url && title) this.#setTitle(title)
  }

  #setTitle(given: string): void {
    const { url } = this.state.getState()
    // A page without a title is called by its address.
    const title = nameThere(given)
    if (title === this.state.getState().title) return
    this.state.setState({ title })
    if (url) this.#options.onVisit(url, title)
  }

  #showIcon(favicons: unknown): void {
    const icon = Array.isArray(favicons) ? favicons.find((entry): entry is string => typeof entry === 'string' && entry !== '') : undefined
    const id = askView(() => this.view.getWebContentsId(), -1)
    if (icon && id >= 0) this.#options.onIcon?.(this.state.getState().url, icon, id)
  }

  #fail({ errorCode, errorDescription, validatedURL, isMainFrame }: PageEvent): void {
    if (isMainFrame === false || errorCode === aborted || this.#correct(webAddress(validatedURL))) return
    const failure = {
      url: nameThere(webAddress(validatedURL)) || this.state.getState().url,
      code: typeof errorCode === 'number' ? errorCode : 0,
      description: typeof errorDescription === 'string' ? errorDescription : '',
      hasCrashed: false,
      isTriedAgain: false,
    }
    forgetDevTunnel(failure.url)
    this.state.setState({ failure, isLoading: false, title: '' })
    this.#tryAgain(failure)
  }

  /** Development servers announce themselves before they answer. */
  #tryAgain(failure: PageFailure): void {
    const facts = { run: this.#retries, restored: this.#isRestored, watched: this.#isSeen, now: Date.now() }
    const decision = decidePreviewReload(failure, facts)
    this.#retries = decision.run
    clearTimeout(this.#timer)
    if (decision.next !== 'retry') return
    this.state.setState({ failure: { ...failure, isTriedAgain: true } })
    this.#timer = setTimeout(() => this.#load(failure.url), decision.delayMs)
  }

  #recover(): void {
    const now = Date.now()
    const delay = nextReloadDelay(this.#crashes, now)
    this.#crashes.push(now)
    clearTimeout(this.#recovery)
    if (delay === null) return this.#showCrash()
    this.state.setState({ isLoading: true })
    this.#timer = setTimeout(() => {
      const hasBegun = askView(() => {
        this.view.reload()
        return true
      }, false)
      if (hasBegun) this.#recovery = setTimeout(() => this.#showCrash(), longestRecovery)
      else this.#showCrash()
    }, delay)
  }

  #showCrash(): void {
    const { url } = this.state.getState()
    this.state.setState({ isLoading: false, failure: { url, code: 0, description: '', hasCrashed: true, isTriedAgain: false } })
  }

  #noteProblem({ level, message }: PageEvent): void {
    // Older shells name the levels by number.
    if ((level !== 'error' && level !== 3) || typeof message !== 'string') return
    this.problems = [...this.problems, message.slice(0, longestProblem)].slice(-mostProblems)
  }
}
