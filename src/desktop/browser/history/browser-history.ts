import { create } from 'zustand'
import { persist } from 'zustand/middleware'
import { foldText } from '../../../lib/fold-text'
import { normalizePath } from '../../../lib/paths'
import { getRuntimeKey } from '../../../runtime/endpoint'
import { normalizePreviewUrl } from '../../../shell/context-panel/preview-urls'
import { createWindowStorage, joinEntries } from '../../../shell/window-storage'

// The pages that somebody has opened in the application's browser, by project. The field for addresses suggests them.

export type VisitedPage = { url: string; title: string; lastVisitedAt: number }

/** Small enough to be searched with every key that is pressed. */
const mostPages = 50
const mostProjects = 20
const mostSuggestions = 6
const longestAddress = 2_048
const longestTitle = 200

type BrowserHistory = { byProject: Record<string, readonly VisitedPage[]> }

const storage = createWindowStorage<BrowserHistory>({ byProject: joinEntries })

export const useBrowserHistory = create<BrowserHistory>()(
  persist((): BrowserHistory => ({ byProject: {} }), {
    name: 'morvalen-browser-history',
    version: 1,
    storage,
    onRehydrateStorage: () => (state) => state && storage.markSaved(state),
  }),
)

const nothing: readonly VisitedPage[] = []

function projectKey(directory: string): string | null {
  const folder = normalizePath(directory.trim())
  return folder ? JSON.stringify([getRuntimeKey(), folder]) : null
}

export function pagesOf({ byProject }: BrowserHistory, directory: string): readonly VisitedPage[] {
  return byProject[projectKey(directory) ?? ''] ?? nothing
}

/** Null for what is never kept: other schemes, and addresses that hold a whole page. */
function readAddress(text: string): string | null {
  const url = normalizePreviewUrl(text)
  return url !== 'about:blank' && url.length <= longestAddress ? url : null
}

function changePages(directory: string, change: (pages: readonly VisitedPage[]) => readonly VisitedPage[]): void {
  const key = projectKey(directory)
  if (!key) return
  // Other windows add to the same list.
  void useBrowserHistory.persist.rehydrate()
  useBrowserHistory.setState((state) => {
    const before = state.byProject[key] ?? nothing
    const pages = change(before)
    if (pages === before) return state
    const projects = Object.entries({ ...state.byProject, [key]: pages }).filter(([, kept]) => kept.length > 0)
    if (projects.length <= mostProjects) return { byProject: Object.fromEntries(projects) }
    const newestFirst = projects.toSorted(([, one], [, other]) => other[0]!.lastVisitedAt - one[0]!.lastVisitedAt)
    return { byProject: Object.fromEntries(newestFirst.slice(0, mostProjects)) }
  })
}

/** Without a title the page keeps the one it had. */
export function recordVisit(directory: string, address: string, title = ''): void {
  const url = readAddress(address)
  if (!url) return
  changePages(directory, (pages) => {
    const known = pages.find((page) => page.url === url)
    const page = { url, title: title.trim().slice(0, longestTitle) || known?.title || '', lastVisitedAt: Date.now() }
    return [page, ...pages.filter((other) => other !== known)].slice(0, mostPages)
  })
}

export function forgetVisit(directory: string, url: string): void {
  changePages(directory, (pages) => (pages.some((page) => page.url === url) ? pages.filter((page) => page.url !== url) : pages))
}

const withoutScheme = (address: string) => address.replace(/^https?:\/\//, '')

/** The newest pages that hold what was typed. The one that it names already is no suggestion. */
export function suggestPages(pages: readonly VisitedPage[], typed: string): VisitedPage[] {
  const query = foldText(typed.trim())
  const wanted = withoutScheme(query)
  return pages
    .filter(({ url, title }) => foldText(url) !== query && foldText(`${withoutScheme(url)} ${title}`).includes(wanted))
    .toSorted((one, other) => other.lastVisitedAt - one.lastVisitedAt)
    .slice(0, mostSuggestions)
}
