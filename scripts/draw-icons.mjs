import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { chromium } from 'playwright'
import { findChromium } from './chromium.mjs'
import { root } from './run.mjs'

// Draws the icons of the manifest and the pages from public/icon.svg. Run it after changing that file.

const background = '#171515'
const icons = [
  // Systems that cut icons to their own shape keep only the inner four fifths.
  { name: 'pwa-maskable-192.png', size: 192, isFull: true, scale: 0.8 },
  { name: 'pwa-maskable-512.png', size: 512, isFull: true, scale: 0.8 },
  { name: 'apple-touch-icon-180x180.png', size: 180, isFull: true, scale: 1 },
  { name: 'apple-touch-icon-152x152.png', size: 152, isFull: true, scale: 1 },
  { name: 'pwa-192.png', size: 192, isFull: false, scale: 1 },
  { name: 'pwa-512.png', size: 512, isFull: false, scale: 1 },
  { name: 'favicon-32.png', size: 32, isFull: false, scale: 1 },
  { name: 'favicon-16.png', size: 16, isFull: false, scale: 1 },
]

const drawing = await readFile(join(root, 'public', 'icon.svg'), 'utf8')
const browser = await chromium.launch({ executablePath: findChromium() ?? undefined })
for (const { name, size, isFull, scale } of icons) {
  const page = await browser.newPage({ viewport: { width: size, height: size } })
  await page.setContent(`<style>
    html { background: ${isFull ? background : 'transparent'} }
    body { margin: 0; overflow: hidden }
    svg { display: block; width: ${size}px; height: ${size}px; transform: scale(${scale}) }
  </style>${drawing}`)
  await writeFile(join(root, 'public', name), await page.screenshot({ omitBackground: true }))
  await page.close()
}
await browser.close()
