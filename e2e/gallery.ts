import { test as base, type Page } from '@playwright/test'
import { mkdir, readFile, rename } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'

export { expect } from '@playwright/test'

const root = fileURLToPath(new URL('..', import.meta.url))
const contentTypes: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.woff2': 'font/woff2' }

export type GalleryView = { page: string; theme?: 'light' | 'dark'; locale?: string }

type GalleryFixtures = {
  /** Opens one page of the widget gallery. */
  openGallery: (view: GalleryView) => Promise<void>
  /** What the browser complained about since the test began. */
  complaints: string[]
}

/** Playwright's own `test` with the widget gallery, which no server of ours has: its files come straight from their build. */
export const test = base.extend<GalleryFixtures, { galleryFolder: string }>({
  galleryFolder: [
    // oxlint-disable-next-line no-empty-pattern -- Playwright reads from the pattern which fixtures are needed
    async ({}, provide, { project }) => provide(process.env.BUILT_GALLERY ?? await buildOnce(join(project.outputDir, 'gallery'))),
    { scope: 'worker', timeout: 120_000 },
  ],
  complaints: async ({ page }, provide) => {
    const complaints: string[] = []
    page.on('console', (message) => message.type() === 'error' && complaints.push(message.text()))
    page.on('pageerror', (error) => complaints.push(error.message))
    await provide(complaints)
  },
  openGallery: async ({ page, galleryFolder }, provide) => {
    await serveGallery(page, galleryFolder)
    await provide(async ({ page: name, theme = 'light', locale = 'en' }) => {
      await page.goto(`http://gallery.localhost/gallery.html?${new URLSearchParams({ page: name, theme, locale })}`)
      await page.getByRole('heading', { level: 1 }).waitFor()
    })
  },
})

/**
 * `npm test` has built it beforehand. Otherwise the worker that comes first builds, and the others wait for it. Every run begins
 * with an empty output folder.
 */
async function buildOnce(folder: string): Promise<string> {
  const unfinished = `${folder}-unfinished`
  await mkdir(join(folder, '..'), { recursive: true })
  const isFirst = await mkdir(unfinished).then(
    () => true,
    () => false,
  )
  if (isFirst) {
    await buildGallery(unfinished)
    await rename(unfinished, folder)
    await mkdir(unfinished)
  }
  while (!(await readFile(join(folder, 'gallery.html')).catch(() => null))) await wait(50)
  return folder
}

export async function buildGallery(folder: string): Promise<void> {
  const { build } = await import('vite')
  await build({ root, mode: 'gallery', logLevel: 'warn', build: { outDir: folder, emptyOutDir: false } })
}

/** Answers for `http://gallery.localhost`, an address that exists for this page of the browser only. */
export async function serveGallery(page: Page, folder: string): Promise<void> {
  await page.route('http://gallery.localhost/**', async (route) => {
    const { pathname } = new URL(route.request().url())
    if (pathname === '/api/config/themes') return route.fulfill({ json: { themes: [] } })
    const body = await readFile(join(folder, pathname)).catch(() => null)
    if (!body) return route.fulfill({ status: 404 })
    return route.fulfill({ body, contentType: contentTypes[extname(pathname)] ?? 'application/octet-stream' })
  })
}
