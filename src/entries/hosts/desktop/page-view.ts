/*
 * Makes each `webview` element out of a frame and gives it the methods and events of the real one.
 * An address goes through `open` or `step` into `load`, and the frame's own `load` event then sets
 * off the events that tell of the new page. What is known of a page comes straight from its window
 * when it shares this server, otherwise from messages that `page-script.ts` sends. `openPages`
 * leads from a number to its view for the page commands. `installPageViews` must have run before a
 * `webview` is created.
 */
import type { PageMessage, PageOrder } from './page-script'

// The shell's element `webview`, which shows any page beside the application. Here it holds a frame: of pages from this
// page's own server, and of those that carry `page-script.ts`, it knows all that the real one knows, of others only their address.

type PageView = HTMLElement & { src: string; partition: string }

/** What a page view can do beyond an element, by its number. */
type OpenPage = { frame: HTMLIFrameElement; address(): string; run(code: string): Promise<unknown> }

const openPages = new Map<number, OpenPage>()

/**
 * Throws for an unknown number, so callers can use the result at once.
 */
export function findOpenPage(webContentsId: number): OpenPage {
  const page = openPages.get(webContentsId)
  if (!page) throw new Error('There is no such page')
  return page
}

/** Every `webview` that is made from now on becomes a page view. */
export function installPageViews(): void {
  // The original is kept and bound, since it fails when called without its document. The frame
  // inside a view is made with it, too.
  const createElement = document.createElement.bind(document)
  document.createElement = ((name: string, options?: ElementCreationOptions) => {
    const element = createElement(name, options)
    return name.toLowerCase() === 'webview' ? toPageView(element as PageView, createElement('iframe') as HTMLIFrameElement) : element
  }) as typeof document.createElement
}

function toPageView(view: PageView, frame: HTMLIFrameElement): PageView {
  // Nothing is taken out of the map, so its size plus one is a fresh number: the first view gets
  // 1, the next 2. Deleting entries would let a number come twice.
  const id = openPages.size + 1
  // The frame's own history would join that of the window.
  let visited: string[] = []
  // -1 stands for no visit yet; `visited[-1]` is undefined, and `address` then falls through to
  // `about:blank`.
  let position = -1
  let isLoading = false
  let isOwnStep = false
  let loads = 0

  const tell = (event: string, detail: Record<string, unknown> = {}) => view.dispatchEvent(Object.assign(new Event(event), detail))
  /** What a page of another server says of itself. */
  let told: Extract<PageMessage, { type: 'mv-page-state' }> | null = null
  // The nearest knowledge wins: the window itself, then what the page told, then the address that
  // was last asked for.
  const address = () => ownWindow(frame)?.location.href ?? told?.url ?? visited[position] ?? 'about:blank'
  const run = async (code: string) => {
    const page = ownWindow(frame) as (Window & { eval(code: string): unknown }) | null
    if (page) return page.eval(code)
    if (!(await listen())) throw new Error('Scripts work only on pages of this server here, and on those that help')
    return runInOtherPage(frame, code)
  }
  /** Pages of other servers tell of themselves a moment after they have loaded. */
  const listen = async () => {
    // Fifty looks with 10 ms between them make about half a second, after which a silent page
    // counts as one that carries no script.
    for (let look = 0; !told && look < 50; look += 1) await new Promise((resolve) => setTimeout(resolve, 10))
    return told
  }
  const visit = (url: string) => {
    // A new visit cuts off what lay ahead: with `[a, b, c]` at position 0, visiting `d` leaves
    // `[a, d]` at position 1.
    visited = [...visited.slice(0, position + 1), url]
    position = visited.length - 1
  }
  const load = async (url: string) => {
    isLoading = true
    // Marks the coming `load` event as asked for here, so that it does not add a second entry to
    // the history.
    isOwnStep = true
    told = null
    // Listeners run at once inside this call, so the state above has to be set before it.
    tell('did-start-loading')
    frame.contentWindow?.location.replace(url)
  }
  const step = (by: number) => {
    // Past either end there is no entry, so going back from position 0 does nothing.
    const url = visited[position + by]
    if (!url) return
    position += by
    void load(url)
  }

  frame.style.cssText = 'border:0;width:100%;height:100%;display:block;background:white'
  frame.addEventListener('load', async () => {
    const page = ownWindow(frame)
    // Counts the loads, because the wait for a word from the page may last until the next page has
    // loaded. The older run then finds a higher count and gives up without telling anything.
    const load = (loads += 1)
    told = null
    const heard = page ? null : await listen()
    if (load !== loads) return
    // On an own step this address takes the place of the entry, so when `/a` redirects to `/b`,
    // `/b` stands in the history and no step is added.
    const url = address()
    // The empty document that a frame starts with loads, too, and is no visit.
    if (url === 'about:blank') return
    // A link in the page leads on by itself.
    if (!isOwnStep) visit(url)
    else visited[position] = url
    isOwnStep = false
    // Cleared before the events go out, so a listener that asks `isLoading()` already hears false.
    isLoading = false
    tell('did-navigate', { url })
    tell('dom-ready')
    const icons = page
      ? [...page.document.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]')].map(({ href }) => href)
      : (heard?.icons ?? [])
    tell('page-title-updated', { title: page?.document.title ?? heard?.title ?? url, explicitSet: true })
    if (icons.length > 0) tell('page-favicon-updated', { favicons: icons })
    if (page) {
      // The listeners belong to this page's window, so they are added anew after each load.
      for (const event of ['hashchange', 'popstate']) {
        page.addEventListener(event, () => tell('did-navigate-in-page', { url: page.location.href, isMainFrame: true }))
      }
    }
    tell('did-stop-loading')
  })

  window.addEventListener('message', ({ source, data }: MessageEvent<PageMessage>) => {
    // Messages of all frames arrive at this one window; each view heeds those of its own frame.
    if (source !== frame.contentWindow) return
    if (data.type === 'mv-page-problem') tell('console-message', { level: 3, message: data.message })
    if (data.type !== 'mv-page-state') return
    const before = told
    told = data
    // The first word after a load is left to the `load` listener, which waits for it in `listen`
    // and tells of title and icons itself.
    if (isLoading || !before) return
    if (!data.isNew && before.url !== data.url) tell('did-navigate-in-page', { url: data.url, isMainFrame: true })
    tell('page-title-updated', { title: data.title, explicitSet: true })
    if (data.icons.length > 0) tell('page-favicon-updated', { favicons: data.icons })
  })
  openPages.set(id, { frame, address, run })
  view.append(frame)
  // The observer calls back after the running code has ended. By then `open` below is defined, and
  // a view that was given its `src` and then put into the document in one go has a frame window to
  // load into.
  new MutationObserver(() => void open(view.getAttribute('src') ?? '')).observe(view, { attributeFilter: ['src'] })
  const open = async (url: string) => {
    // Relative addresses are resolved against the application's own. One that cannot be parsed
    // becomes empty and fails the next check, as do other schemes such as `file:`, and the history
    // stays as it was.
    const target = URL.canParse(url, location.href) ? new URL(url, location.href).href : ''
    if (!/^(https?|about|data):/.test(target)) {
      tell('did-fail-load', { errorCode: -300, errorDescription: 'ERR_INVALID_URL', validatedURL: url, isMainFrame: true })
      return
    }
    // The entry must stand before the load, since `address` has nothing else for a page that tells
    // nothing of itself.
    visit(target)
    await load(target)
  }

  return Object.assign(view, {
    getURL: address,
    getTitle: () => ownWindow(frame)?.document.title ?? told?.title ?? address(),
    canGoBack: () => position > 0,
    canGoForward: () => position < visited.length - 1,
    goBack: () => step(-1),
    goForward: () => step(1),
    isLoading: () => isLoading,
    loadURL: open,
    // Goes through `load` as an own step, so a reload writes over the current entry and adds none.
    reload: () => void load(address()),
    reloadIgnoringCache: () => void load(address()),
    stop() {
      if (!isLoading) return
      isLoading = false
      ownWindow(frame)?.stop()
      tell('did-fail-load', { errorCode: -3, errorDescription: 'ERR_ABORTED', validatedURL: address(), isMainFrame: true })
      tell('did-stop-loading')
    },
    getWebContentsId: () => id,
    executeJavaScript: run,
    setZoomFactor: (factor: number) => void frame.style.setProperty('zoom', String(factor)),
    openDevTools() {},
  })
}

/** The page's window, or null when it belongs to another server. */
function ownWindow(frame: HTMLIFrameElement): Window | null {
  try {
    // Reading `document` throws for a page of another origin, which is how the two kinds are told
    // apart. A frame outside the document has no window and gives null, too.
    return frame.contentWindow?.document ? frame.contentWindow : null
  } catch {
    return null
  }
}

/**
 * Counted across all views, so that answers to several scripts under way can be matched to their
 * orders.
 */
let lastOrder = 0

function runInOtherPage(frame: HTMLIFrameElement, code: string): Promise<unknown> {
  const id = ++lastOrder
  return new Promise((resolve, reject) => {
    const listen = ({ source, data }: MessageEvent<PageMessage>) => {
      if (source !== frame.contentWindow || data.type !== 'mv-page-answer' || data.id !== id) return
      window.removeEventListener('message', listen)
      if (data.error === undefined) resolve(data.value)
      else reject(new Error(data.error))
    }
    // Listens before the order goes out and stops at the answer with its own number; answers to
    // other orders pass by.
    window.addEventListener('message', listen)
    frame.contentWindow?.postMessage({ type: 'mv-page-script', id, code } satisfies PageOrder, '*')
  })
}
