import type { Page } from '@playwright/test'
import { readFile } from 'node:fs/promises'
import { extname, join } from 'node:path'
import { test as base } from './worker'

export { expect } from '@playwright/test'

const contentTypes: Record<string, string> = { '.html': 'text/html', '.js': 'text/javascript', '.css': 'text/css', '.woff2': 'font/woff2' }

export type GalleryView = { page: string; theme?: 'light' | 'dark'; locale?: string }

type GalleryFixtures = {
  /** Opens one page of the widget gallery. */
  openGallery: (view: GalleryView) => Promise<void>
  /** What the browser complained about since the test began. */
  complaints: string[]
}

/** Playwright's own `test` with the widget gallery, which no server of ours has: its files come straight from their build. */
export const test = base.extend<GalleryFixtures>({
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
