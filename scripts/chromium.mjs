import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { run, runTool } from './run.mjs'

/** The machine's own Chromium, or null. Playwright then takes the one it installed itself. */
export function findChromium() {
  return findProgram(['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable'])
}

/** Chromium's engine without the windows around its pages, which makes a new page much cheaper; or null. */
export function findHeadlessShell() {
  return findProgram(['chromium-headless-shell', 'chrome-headless-shell'])
}

function findProgram(names) {
  const folders = (process.env.PATH ?? '').split(delimiter).filter((folder) => folder !== '')
  const places = names.flatMap((name) => folders.map((folder) => join(folder, name)))
  return places.find(isProgram) ?? null
}

/** Finds a browser for the browser tests, or gets one: Debian's packages as root, else Playwright's own. */
export async function installChromium() {
  if (findChromium()) return true
  if (process.getuid?.() === 0 && isProgram('/usr/bin/apt-get')) {
    console.log('Installing Chromium ...')
    const env = { DEBIAN_FRONTEND: 'noninteractive' }
    await run('apt-get', ['update', '-qq'], { env })
    // One by one: tests run without the shell too, and not every release has it.
    for (const name of ['chromium', 'chromium-headless-shell']) {
      await run('apt-get', ['install', '-y', '-qq', '--no-install-recommends', name], { env, quiet: true })
    }
    if (findChromium()) return true
  }
  return (await runTool('@playwright/test', 'playwright', ['install', 'chromium'])) === 0
}

function isProgram(path) {
  try {
    accessSync(path, constants.X_OK)
    return true
  } catch {
    return false
  }
}

// Chromium builds the lists below its address bar as two web pages for every window, which costs more than many a test.
// It heeds only the last such switch, so those of Playwright's own that bear on pages and profiles are named again.
const disabledFeatures = [
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'AvoidUnnecessaryBeforeUnloadCheckSync',
  'DestroyProfileOnBrowserClose',
  'HttpsUpgrades',
  'HttpsFirstBalancedModeAutoEnable',
  'LensOverlay',
  'MediaRouter',
  'PaintHolding',
  'SuppressFullscreenFromUnfocusedView',
  'ThirdPartyStoragePartitioning',
  'AvoidCorsURLLoaderRestartOnRedirect',
  'OptimizationHints',
  'NetworkTimeServiceQuerying',
  'AimEnabled',
  'PreconnectToSearch',
]

const ownNames = ['localhost', '*.localhost', '127.*', '[::1]']

/** Switches for a browser that does only what its pages ask for, and reaches no other machine. */
export const withoutOwnPages = [
  `--disable-features=${disabledFeatures.join(',')}`,
  `--host-resolver-rules=${['MAP * ~NOTFOUND', ...ownNames.map((name) => `EXCLUDE ${name}`)].join(', ')}`,
]
