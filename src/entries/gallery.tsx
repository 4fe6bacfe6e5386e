/*
 * Shows sample pages of the interface's widgets, in two ways from one address. With a page in the
 * query, that page is drawn alone, in the theme and language the query asks for. Without one,
 * Browser draws a list of pages and a bar of switches, and loads the same address in a frame with
 * the chosen view as its query. What is chosen thus reaches the page through the query string
 * alone.
 */
import '@fontsource/inter/latin-400.css'
import '@fontsource/inter/latin-500.css'
import '@fontsource/inter/latin-600.css'
import '@fontsource/jetbrains-mono/latin-400.css'
import '../theme/styles.css'
import { StrictMode, useState, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'
import { LocaleProvider } from '../i18n/i18n-provider'
import { useI18nStore } from '../i18n/i18n-store'
import { normalizeLocale } from '../lib/locales'
import { useThemeStore } from '../theme/theme-store'
import { ThemeSystemProvider } from '../theme/theme-system'
import { Button } from '../ui/button'
import { fetchLateModules } from '../ui/late-module'
import { ToastHost } from '../ui/toast'
import { TooltipProvider } from '../ui/popups/tooltip'
import type { GalleryPage } from './gallery/gallery-page'

// Every widget in every state, for eyes and for tests. `?page=buttons&theme=dark&locale=ar` shows one page alone;
// without `page` a bar around it changes theme, direction, width and zoom.

const modules = import.meta.glob<{ page: GalleryPage }>('./gallery/*.tsx', { eager: true })
/**
 * The name is the file's name without folder and ending: './gallery/buttons.tsx' becomes
 * 'buttons', which ?page=buttons then finds. Each .tsx file in that folder is taken in, so each
 * has to export a page.
 */
const pages = Object.entries(modules).map(([path, { page }]) => ({ name: path.replace(/^.*\/|\.tsx$/g, ''), ...page }))

/**
 * These keys become the frame's query as they are, so they must match the names that are read from
 * asked.
 */
type View = { page: string; theme: string; locale: string }

const asked = new URLSearchParams(location.search)

function showAsAsked(): void {
  const theme = asked.get('theme')
  // Another value, or none, leaves the theme's preference as it is. The other fields of the
  // preference are kept.
  if (theme === 'light' || theme === 'dark') {
    useThemeStore.setState(({ preference }) => ({ preference: { ...preference, themeMode: theme } }))
  }
  const locale = asked.get('locale')
  if (locale) useI18nStore.getState().setLocale(normalizeLocale(locale))
}

function Page({ name }: { name: string }) {
  const page = pages.find((candidate) => candidate.name === name)
  if (!page) return <main className="p-6">There is no page "{name}".</main>
  return (
    <main className="mx-auto flex max-w-4xl flex-col gap-8 p-6">
      <h1 className="text-title font-semibold">{page.title}</h1>
      {page.sections.map(({ title, render: Content }) => (
        <section key={title} aria-label={title} className="flex flex-col gap-3">
          <h2 className="text-meta font-medium text-muted-foreground">{title}</h2>
          <Content />
        </section>
      ))}
    </main>
  )
}

/** The page lies in a frame, so that its width is a real window's and zoom does what a browser's does. */
function Browser() {
  // The hash is read first, so a reload returns to the page chosen last. Without a hash the first
  // page shows, and with no pages at all the name is empty.
  const [view, setView] = useState<View>({ page: location.hash.slice(1) || (pages[0]?.name ?? ''), theme: 'light', locale: 'en' })
  const [isNarrow, setNarrow] = useState(false)
  // The frame is laid out at 100 / zoom percent and then scaled by zoom. At 2 it is laid out at 50
  // % and drawn twice as large, so it fills the same space with half the room inside. A narrow
  // frame is 390 px wide before scaling and so covers 780 px at 2.
  const [zoom, setZoom] = useState(1)
  // Keeps the fields that are not named. A changed view also changes the frame's key, so the frame
  // is made anew, while width and zoom leave it loaded.
  const change = (part: Partial<View>) => setView((current) => ({ ...current, ...part }))
  return (
    <div className="flex h-dvh bg-muted">
      <nav aria-label="Pages" className="flex w-60 shrink-0 flex-col gap-0.5 overflow-y-auto p-2">
        {pages.map(({ name, title }) => (
          <Button
            key={name}
            variant="ghost"
            size="sm"
            aria-current={name === view.page ? 'page' : undefined}
            className="justify-start px-2 aria-[current]:bg-selection aria-[current]:text-foreground"
            onClick={() => {
              location.hash = name
              change({ page: name })
            }}
          >
            {title}
          </Button>
        ))}
      </nav>
      <div className="flex min-w-0 grow flex-col">
        <div className="flex h-11 items-center gap-1 px-2">
          <Choice isOn={view.theme === 'dark'} onChange={(isOn) => change({ theme: isOn ? 'dark' : 'light' })}>
            Dark
          </Choice>
          <Choice isOn={view.locale === 'ar'} onChange={(isOn) => change({ locale: isOn ? 'ar' : 'en' })}>
            Arabic
          </Choice>
          <Choice isOn={isNarrow} onChange={setNarrow}>
            Narrow
          </Choice>
          <Choice isOn={zoom === 2} onChange={(isOn) => setZoom(isOn ? 2 : 1)}>
            200 %
          </Choice>
        </div>
        <div className="min-h-0 grow overflow-hidden">
          <iframe
            key={JSON.stringify(view)}
            title="Widgets"
            src={`?${new URLSearchParams(view)}`}
            className="border"
            style={{ width: isNarrow ? 390 : `${100 / zoom}%`, height: `${100 / zoom}%`, transformOrigin: '0 0', scale: zoom }}
          />
        </div>
      </div>
    </div>
  )
}

function Choice({ isOn, onChange, children }: { isOn: boolean; onChange: (isOn: boolean) => void; children: ReactNode }) {
  return (
    <Button variant="chip" size="xs" aria-pressed={isOn} onClick={() => onChange(!isOn)}>
      {children}
    </Button>
  )
}

// Runs before the first render, so the page is not drawn in another theme or language first.
showAsAsked()
document.documentElement.style.setProperty('--font-sans', 'Inter, system-ui, sans-serif')
document.documentElement.style.setProperty('--font-mono', '"JetBrains Mono", monospace')
/**
 * A missing page and an empty one both lead to Browser.
 */
const name = asked.get('page')
createRoot(document.getElementById('root') ?? document.body).render(
  <StrictMode>
    <LocaleProvider>
      <ThemeSystemProvider>
        <TooltipProvider delay={300}>
          {name ? <Page name={name} /> : <Browser />}
          <ToastHost />
        </TooltipProvider>
      </ThemeSystemProvider>
    </LocaleProvider>
  </StrictMode>,
)
void fetchLateModules()
