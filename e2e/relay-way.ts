import { type ConnectionCandidate, pairingCreated, pairingRedeemed } from '../src/contract/devices'
import type { TestServer } from './server'

/** Makes a device of that server, which reaches it through a relay only. The answer is what the desktop shell keeps of it. */
export async function pairThroughRelay({ address }: TestServer) {
  const post = async (path: string, body: object) =>
    (await fetch(`${address}/api/client-auth/pairing/${path}`, { method: 'POST', body: JSON.stringify(body) })).json()
  const { pairing } = pairingCreated.parse(await post('sessions', {}))
  const names = { clientLabel: 'Notebook', clientKind: 'desktop', deviceName: 'Notebook', devicePlatform: 'linux' }
  const { clientToken } = pairingRedeemed.parse(await post('redeem', { pairingId: pairing.id, secret: pairing.secret, ...names }))
  return { id: 'home', label: 'Home', url: 'relay:home', clientToken, relay: wayThroughRelay(pairing.candidates) }
}

export function wayThroughRelay(candidates: ConnectionCandidate[]) {
  const [route] = candidates.filter((candidate) => candidate.type === 'relay')
  const { relayUrl, serverId, hostEncPubJwk } = route!
  return { relayUrl, serverId, hostEncPubJwk }
}
