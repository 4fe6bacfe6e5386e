/*
 * Holds the saving of a device open by hand, to look at a link between the start and the end of
 * its redemption.
 */
import { expect, it } from 'vitest'
import type { Devices } from './devices'
import { Pairings } from './pairings'

it('a link is known without a break while a device is let in by it, and can’t be cancelled meanwhile', async () => {
  let save!: () => void
  const saved = new Promise<void>((resolve) => (save = resolve))
  const add = () => saved.then(() => ({ device: { id: 'phone', label: 'Phone', createdAt: '2026-01-01T00:00:00Z' }, token: 'token' }))
  const pairings = new Pairings({ add, hashOf: () => undefined } as unknown as Devices)
  const { id, secret } = pairings.create(undefined, 'Couch', { ended: new AbortController().signal, invitedBy: undefined })
  const device = { clientLabel: 'Phone', clientKind: 'mobile', deviceName: 'Phone', devicePlatform: 'android' } as const
  const redeemed = pairings.redeem({ pairingId: id, secret, ...device })
  // `redeem` runs up to its first await within the call, so the link is already claimed here, with
  // an empty device id. That keeps it pending, yet `cancel` refuses it.
  expect([pairings.listPending().map((one) => one.id), pairings.cancel(id)]).toEqual([[id], false])
  save()
  await redeemed
  expect([pairings.listPending(), pairings.listUsed()]).toEqual([[], [id]])
})
