/*
 * Asks the user to accept the host keys of the ssh servers that a transfer will talk to, before it
 * is tried. The places are handled one after another, and the first refusal or failure ends the
 * round, so true means that every place found was known or accepted. A hydrate collects its places
 * from the checkout's parts; other operations name one remote.
 */
import type { TransferTarget } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'
import { sshDestinationOf } from '../../lib/remote-address'
import { captureRuntime } from '../../runtime/runtime-guard'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { getCheckoutParts, getHostKey, trustHostKey, type HostPlace } from './identities-api'

/** For a server that this machine has never talked to over ssh. True: its key is trusted from now on, and trying again makes sense. */
export async function askToTrustHost(place: HostPlace): Promise<boolean> {
  const runtime = captureRuntime()
  try {
    const key = await getHostKey(place)
    // Leaves for the catch if the runtime changed during the read: no question appears, and no
    // toast either.
    runtime.assertCurrent()
    if (key.isKnown) return true
    const names = { host: key.host, kind: key.kind, fingerprint: key.fingerprint }
    const isTrusted = await confirmQuestion.ask({
      title: translateNow('gitView.host.title', names),
      message: translateNow('gitView.host.message', names),
      action: translateNow('gitView.host.confirm'),
    })
    // The key that was shown is handed on, not one read afresh.
    if (isTrusted) await trustHostKey(place, key)
    return isTrusted
  } catch (error) {
    if (runtime.isCurrent()) toast.failure(translateNow('gitView.host.failed'), error)
    return false
  }
}

/** Asks about all servers that a transfer talks to. */
export async function askToTrustHostsOf(directory: string, target: TransferTarget): Promise<boolean> {
  for (const place of await findPlaces(directory, target)) if (!(await askToTrustHost(place))) return false
  return true
}

async function findPlaces(directory: string, target: TransferTarget): Promise<HostPlace[]> {
  if (target.operation !== 'hydrate') return [{ directory, remote: ('from' in target ? target.from : target.to).remote }]
  // A failed read counts as no parts, so nothing is asked and the caller gets true.
  const parts = await getCheckoutParts(directory).then(
    (read) => read.parts,
    () => [],
  )
  const addresses = parts.filter(({ missing }) => missing > 0).map(({ endpoint }) => endpoint.displayUrl)
  // Addresses without an ssh destination have no host key to ask about.
  return addresses.filter((address) => sshDestinationOf(address)).map((address) => ({ address }))
}
