import { HttpFailure } from '../http/failure'
import type { Environment } from '../services'
import { isOfThisMachine } from './network-addresses'
import { refuseGuests } from './refuse-guests'

const shortest = 8

/** Comes before a new interface password is kept; an empty one removes it. */
export function refuseBadPassword(
  request: Request, password: string, { host, isHostOpen, uiPassword }: Pick<Environment, 'host' | 'isHostOpen' | 'uiPassword'>,
): void {
  refuseGuests(request)
  if (uiPassword !== null) throw new HttpFailure(409, 'This server was started with a password of its own. Start it without MORVALEN_UI_PASSWORD to choose one here.')
  if (password !== '' && [...password].length < shortest) throw new HttpFailure(400, `Choose a password of at least ${shortest} characters.`)
  // Where the settings have opened it to the network, that ends with the next start. Until then nobody from there can sign in.
  if (password === '' && !isHostOpen && !isOfThisMachine(host)) {
    throw new HttpFailure(409, 'Other machines can reach this server, so it needs a password.')
  }
}
