import { randomUUID, timingSafeEqual } from 'node:crypto'
import type { ClientKind } from '../../src/contract/access'
import type { PairingRedemption } from '../../src/contract/devices'
import { proveToken } from '../../src/lib/token-proof'
import { HttpFailure } from '../http/failure'
import type { Devices } from './devices'
import { hashSecret, makeSecret } from './secrets'

const lifetime = 10 * 60_000
const mostWrongSecrets = 5

type Pairing = {
  id: string
  label: string
  hash: string
  createdAt: number
  expiresAt: number
  allowedKinds: readonly ClientKind[] | undefined
  /** Of whoever invites: a revoked device leaves no open door behind. */
  ended: AbortSignal
  invitedBy: string | undefined
  wrongSecrets: number
  /** The device that came by it. */
  redeemedBy: { id: string; dedupeKey: string | undefined; formerHash: string | undefined } | null
}

/** Invitations for one device each. */
export class Pairings {
  readonly #pairings = new Map<string, Pairing>()

  constructor(private readonly devices: Devices) {}

  create(allowedKinds: readonly ClientKind[] | undefined, label: string, inviter: Pick<Pairing, 'ended' | 'invitedBy'>, now = Date.now()) {
    for (const { id, expiresAt } of this.#pairings.values()) if (expiresAt <= now) this.#pairings.delete(id)
    const secret = makeSecret()
    const pairing = { id: randomUUID(), label, createdAt: now, expiresAt: now + lifetime }
    this.#pairings.set(pairing.id, { ...pairing, hash: hashSecret(secret), allowedKinds, ...inviter, wrongSecrets: 0, redeemedBy: null })
    return { ...pairing, secret }
  }

  /** Also while a device is just being let in: it may still fail. */
  listPending(now = Date.now()): Pairing[] {
    return [...this.#pairings.values()].filter((one) => !one.redeemedBy?.id && one.expiresAt > now && !one.ended.aborted)
  }

  /** A link that is gone without being among these has expired, or somebody has cancelled it. */
  listUsed(): string[] {
    return [...this.#pairings.values()].flatMap(({ id, redeemedBy }) => (redeemedBy?.id ? [id] : []))
  }

  cancel(id: string): boolean {
    const isPending = this.listPending().some((one) => one.id === id && !one.redeemedBy)
    return isPending && this.#pairings.delete(id)
  }

  /** Answers the token, and a proof of the one that the device had before. Whoever lost the answer on the way may ask again, as the same device and while that has its right. */
  async redeem(
    { pairingId, secret, challenge, ...wish }: PairingRedemption,
    now = Date.now(),
  ): Promise<{ clientToken: string; proof?: string }> {
    const pairing = this.#pairings.get(pairingId)
    if (!pairing || pairing.ended.aborted) throw new HttpFailure(404, 'This link is not valid any more. Make a new one.')
    if (!timingSafeEqual(Buffer.from(hashSecret(secret)), Buffer.from(pairing.hash))) {
      pairing.wrongSecrets += 1
      if (pairing.wrongSecrets >= mostWrongSecrets) this.#pairings.delete(pairingId)
      throw new HttpFailure(403, 'This link is not complete. Copy it once more.')
    }
    if (pairing.expiresAt <= now) throw new HttpFailure(410, 'This link has expired. Make a new one.')
    if (pairing.allowedKinds && !pairing.allowedKinds.includes(wish.clientKind)) {
      throw new HttpFailure(403, 'This link is meant for another kind of device.')
    }
    const former = pairing.redeemedBy
    const isSameDevice =
      former !== null && wish.dedupeKey !== undefined && former.dedupeKey === wish.dedupeKey && this.devices.isValid(former.id)
    if (former && !isSameDevice) throw new HttpFailure(410, 'This link has been used already. Make a new one.')

    // Taken before anything is written: of two devices at the same time one is let in.
    const formerHash = former?.formerHash ?? this.devices.hashOf(wish.dedupeKey)
    pairing.redeemedBy = { id: former?.id ?? '', dedupeKey: wish.dedupeKey, formerHash }
    try {
      const { clientLabel, ...details } = wish
      const { device, token } = await this.devices.add({
        ...details,
        label: clientLabel,
        isByPassword: false,
        invitedBy: pairing.invitedBy,
      })
      pairing.redeemedBy.id = device.id
      return { clientToken: token, ...(challenge && formerHash && { proof: proveToken(formerHash, challenge) }) }
    } catch (error) {
      pairing.redeemedBy = former
      throw error
    }
  }
}
