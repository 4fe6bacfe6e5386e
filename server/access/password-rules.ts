import { describeVisitor } from '../http/arrival'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import type { ServicesWith } from '../services'
import { isOfThisMachine } from './network-addresses'
import { refuseGuests } from './refuse-guests'

const shortest = 8

/** Whoever has a signed-in window for a minute must not shut its owner out. Each try counts as one to sign in. */
export async function requirePresentPassword(
  request: Request,
  { authority, log }: ServicesWith<'authority'>,
  present: unknown,
): Promise<void> {
  const { password, limits, guesserOf } = authority
  if (password.hash() === null) return
  if (typeof present !== 'string' || present === '')
    throw new HttpFailure(403, 'Enter the current password, too.', { code: 'password-missing' })
  const guesser = guesserOf(request)
  limits.begin(guesser)
  if (!(await password.matches(present))) {
    log.warn('access', `${describeVisitor(request)} tried a wrong password to change it`)
    throw new HttpFailure(403, 'The current password is wrong.', { code: 'password-wrong' })
  }
  limits.succeed(guesser)
}

/** Comes before a new interface password is kept; an empty one removes it. */
export function refuseBadPassword(
  request: Request,
  password: string,
  { host, isHostOpen, uiPassword }: Pick<Environment, 'host' | 'isHostOpen' | 'uiPassword'>,
): void {
  refuseGuests(request)
  if (uiPassword !== null)
    throw new HttpFailure(
      409,
      'This server was started with a password of its own. Start it without MORVALEN_UI_PASSWORD to choose one here.',
    )
  if (password !== '' && [...password].length < shortest)
    throw new HttpFailure(400, `Choose a password of at least ${shortest} characters.`, {
      code: 'password-short',
      count: shortest,
    })
  // Where the settings have opened it to the network, that ends with the next start. Until then nobody from there can sign in.
  if (password === '' && !isHostOpen && !isOfThisMachine(host)) {
    throw new HttpFailure(409, 'Other machines can reach this server, so it needs a password.', { code: 'password-needed' })
  }
}
