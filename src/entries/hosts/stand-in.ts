import { readHostGlobal } from '../../runtime/host-globals'
import { isLoopbackHost } from '../../runtime/server-address'

// The desktop shell is another program. In development and in tests a small stand-in can take its place, so that
// its screens open in a browser: `?host=desktop` puts it on the window before anything else runs, `?host=none` ends it.
// `?views=plain` fills panels and sidebar with plain views, whatever features there are.

const standIns: Record<string, () => Promise<{ installHost(): void }>> = {
  desktop: () => import('./desktop'),
}

const chosenKey = 'morvalen.host'

/** Tests of the built program ask for stand-ins with this global. A link alone can't: it would fool the person. */
function areStandInsAllowed(): boolean {
  const isAskedByTest = readHostGlobal('__MORVALEN_STAND_INS__') === true
  return isLoopbackHost(location.hostname) && (import.meta.env.DEV || isAskedByTest)
}

export async function loadHostStandIn(): Promise<void> {
  if (!areStandInsAllowed()) return
  const query = new URLSearchParams(location.search)
  if (query.get('views') === 'plain') (await import('./plain-views')).enterPlainViews()
  const asked = query.get('host')
  // The choice holds for this browser tab, also when the address is rewritten.
  if (asked === 'none') sessionStorage.removeItem(chosenKey)
  else if (asked) sessionStorage.setItem(chosenKey, asked)
  const load = standIns[sessionStorage.getItem(chosenKey) ?? '']
  if (load) (await load()).installHost()
}
