import { type BrowserOutcome, browserOutcome } from '../../src/contract/browser-control'
import { type Guest, isGuestActive } from '../../src/contract/extensions'
import { readSetting } from '../../src/contract/settings'
import { parseJson } from '../../src/lib/parse-json'
import type { Services } from '../services'
import type { InstalledExtensions } from './installed'
import type { RunningServices } from './running-services'

const builtin = 'builtin'
/** Most pictures of pages have less. Some models refuse larger ones, and with them every later message of the session. */
const largestAnswer = 2 * 1024 * 1024

/** In place of the application's own browser the user can choose that of an extension, whose service then does what agents ask for. */
export function provideBrowser(
  services: Services,
  open: () => Promise<{ extensions: InstalledExtensions; running: RunningServices }>,
): void {
  services.browser.provideBy((request, signal) => {
    const id = readSetting(services.settings.read(), 'browserProvider')
    return id === builtin ? null : askExtension(id, request, signal)
  })

  async function askExtension(id: string, request: object, signal: AbortSignal): Promise<BrowserOutcome> {
    const { extensions, running } = await open()
    const extension = extensions.get(id)
    if (!extension || !isBrowser(extension.guest)) {
      // The extension may have gone while this server didn't run. Whoever else gets its name must not take its place.
      await leaveBrowserOf(id, services, extensions)
      return { ok: false, error: 'The browser that the user had chosen is gone. Try again: now the usual one is in its place.' }
    }
    const { body } = await running.request(
      extension,
      { method: 'POST', path: '/browser', body: JSON.stringify(request) },
      signal,
      largestAnswer,
    )
    const outcome = browserOutcome.safeParse(parseJson(body))
    return outcome.data ?? { ok: false, error: `${extension.guest.name} has not answered as a browser does.` }
  }
}

const isBrowser = (guest?: Guest) => guest?.providesBrowser === true && isGuestActive(guest)

/** An extension that was removed or switched off leaves agents the application's own browser. */
export async function leaveBrowserOf(id: string, { settings, notices }: Services, extensions: InstalledExtensions): Promise<void> {
  if (readSetting(settings.read(), 'browserProvider') !== id || isBrowser(extensions.get(id)?.guest)) return
  await settings.change({ browserProvider: builtin })
  notices.publish('morvalen:browser-provider-reset', { provider: id })
}
