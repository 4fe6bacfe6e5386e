import type { JSHandle, Page } from '@playwright/test'
import type { DesktopControls } from '../src/entries/hosts/desktop'
import type { EditorControls } from '../src/entries/hosts/editor'
import type { PhoneControls } from '../src/entries/hosts/phone'

// The application inside another program: stand-ins (src/entries/hosts/) take the place of the desktop and the phone shell, and of an editor.

type Controls = { desktop: DesktopControls; phone: PhoneControls; editor: EditorControls }

/**
 * From the next page on. `kept` is what the host remembers from earlier starts, such as `hosts` or `ssh`; what the page changes of it
 * stays changed.
 */
export async function useHost(page: Page, host: keyof Controls, kept: Record<string, unknown> = {}): Promise<void> {
  await page.addInitScript(
    ([chosen, state]) => {
      // An empty page has no storage.
      if (origin === 'null') return
      Reflect.set(window, '__MORVALEN_STAND_INS__', true)
      if (localStorage.getItem('morvalen.host.isPrepared')) return
      localStorage.setItem('morvalen.host.isPrepared', 'true')
      sessionStorage.setItem('morvalen.host', chosen)
      for (const [name, value] of Object.entries(state)) localStorage.setItem(`morvalen.host.${name}`, JSON.stringify(value))
    },
    [host, kept] as const,
  )
}

/** The phone has worked with the server of its page before. */
export async function usePairedPhone(page: Page, kept: Record<string, unknown> = {}): Promise<void> {
  await useHost(page, 'phone', kept)
  await page.addInitScript(() => {
    if (origin === 'null' || localStorage.getItem('morvalen.servers')) return
    localStorage.setItem('morvalen.servers', JSON.stringify([{ id: 'home', label: 'Home', url: origin, apiUrl: origin }]))
    localStorage.setItem('morvalen.servers.last', 'home')
  })
}

/** What a test does as the host of the page that is open. */
export function hostOf(page: Page): Promise<JSHandle<DesktopControls>> {
  return page.evaluateHandle(() => Reflect.get(window, '__morvalenHost') as DesktopControls)
}

/** The arguments of all calls of that name so far. */
export function callsOf(page: Page, name: string): Promise<unknown[]> {
  return page.evaluate((asked) => {
    const { calls } = Reflect.get(window, '__morvalenHost') as PhoneControls
    return calls.filter((call) => call.name === asked).map(({ args }) => args)
  }, name)
}
