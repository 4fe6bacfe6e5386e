import { readHostGlobal } from '../../runtime/host-globals'
import { isLoopbackHost } from '../../runtime/server-address'

// The desktop and the phone shell and an editor are other programs. In development and in tests a stand-in can take their place, so
// that their screens open in a browser: `?host=desktop` puts it on the window before anything else runs, `?host=none` ends it.
// `?views=plain` fills the panels and a page with plain views.

const standIns: Record<string, () => Promise<{ installHost(): void | Promise<void> }>> = {
  desktop: () => import('./desktop'),
  phone: () => import('./phone'),
  editor: () => import('./editor'),
}

const chosenKey = 'morvalen.host'

/** Tests of the built program ask for stand-ins with this global. A link alone can't: it would fool the person. */
function areStandInsAllowed(): boolean {
  const isAskedByTest = readHostGlobal('__MORVALEN_STAND_INS__') === true
  return isLoopbackHost(location.hostname) && (import.meta.env.DEV || isAskedByTest)
}

export async function loadHostStandIn(): Promise<void> {
  if (!areStandInsAllowed()) return
  const asked = new URLSearchParams(location.search).get('host')
  // The choice holds for this browser tab, also when the address is rewritten.
  if (asked === 'none') sessionStorage.removeItem(chosenKey)
  else if (asked) sessionStorage.setItem(chosenKey, asked)
  const load = standIns[sessionStorage.getItem(chosenKey) ?? '']
  if (load) await (await load()).installHost()
}

/** Call it once the application has loaded: these views are made of its parts. */
export async function loadViewStandIns(): Promise<void> {
  const isAsked = new URLSearchParams(location.search).get('views') === 'plain'
  if (isAsked && areStandInsAllowed()) (await import('./plain-views')).enterPlainViews()
}
