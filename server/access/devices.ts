import { randomUUID } from 'node:crypto'
import { z } from 'zod'
import { type Client, client } from '../../src/contract/devices'
import { HttpFailure } from '../http/failure'
import type { JsonFile } from '../storage/json-file'
import type { Way } from './caller'
import { requireRight } from './rights'
import { hashSecret, makeSecret } from './secrets'

/** A paired device or another application with a token of its own. Only the token's hash is kept. */
export const deviceRecord = client.omit({ isCaller: true }).extend({
  hash: z.string(),
  dedupeKey: z.string().optional(),
  /** The device got its token for the interface password, so it goes with that. */
  isByPassword: z.boolean(),
  /** The device or passkey that has made the token: it ends with that. */
  madeBy: z.string().optional(),
})
export type Device = z.output<typeof deviceRecord>

export type NewDevice = Pick<
  Device,
  'label' | 'clientKind' | 'deviceName' | 'devicePlatform' | 'dedupeKey' | 'isByPassword' | 'madeBy' | 'invitedBy'
>

/** The time of the last use is written down this often. */
const noteInterval = 60_000

export class Devices {
  readonly #lastUses = new Map<string, { at: number; writtenAt: number; transport: 'relay' | 'direct' }>()

  constructor(
    private readonly file: JsonFile<Device[]>,
    private readonly onEnd: (id: string) => void,
  ) {}

  /** A device that was here before takes the place of its earlier self, with what that has made. `ended`: of whoever makes it. */
  async add(newDevice: NewDevice, ended?: AbortSignal): Promise<{ device: Client; token: string }> {
    const token = makeSecret()
    const { dedupeKey } = newDevice
    const isFormer = (one: Device) => Boolean(dedupeKey) && one.dedupeKey === dedupeKey
    const former = this.file.value.filter(isFormer)
    const id = former.find(({ revokedAt }) => !revokedAt)?.id ?? randomUUID()
    // Whoever signs in anew brings only the name of their model, which several may have.
    const given = former.find(({ label, deviceName }) => label !== deviceName)?.label
    const label = (newDevice.label === newDevice.deviceName && given) || newDevice.label
    const device: Device = { ...newDevice, label, id, hash: hashSecret(token), createdAt: new Date().toISOString() }
    await this.file.change((all) => {
      requireRight(ended)
      return [...all.filter((one) => !isFormer(one)), device]
    })
    for (const { id } of former) this.onEnd(id)
    return { device: this.#describe(device), token }
  }

  find(token: string): Device | null {
    const hash = hashSecret(token)
    return this.file.value.find((one) => one.hash === hash && !one.revokedAt) ?? null
  }

  /** Of whoever shows this token, which may be void by now. */
  findFormer(token: string): Device | undefined {
    const hash = hashSecret(token)
    return this.file.value.find((one) => one.hash === hash)
  }

  /** Of the token that this device was given last. */
  hashOf(dedupeKey: string | undefined): string | undefined {
    return this.file.value.find((one) => dedupeKey !== undefined && one.dedupeKey === dedupeKey)?.hash
  }

  /** Of the device that comes again with this key, while it has its right. */
  idOf(dedupeKey: string | undefined): string | undefined {
    return this.file.value.find((one) => dedupeKey !== undefined && one.dedupeKey === dedupeKey && !one.revokedAt)?.id
  }

  makerOf(id: string): string | undefined {
    return this.file.value.find((one) => one.id === id)?.madeBy
  }

  isValid(id: string): boolean {
    return this.file.value.some((one) => one.id === id && !one.revokedAt)
  }

  list(): Client[] {
    return this.file.value.map((device) => this.#describe(device))
  }

  rename(id: string, label: string): Promise<Client> {
    return this.#update(id, (device) => ({ ...device, label }))
  }

  async revoke(id: string): Promise<Client> {
    const device = await this.#update(id, (held) => ({ ...held, revokedAt: held.revokedAt ?? new Date().toISOString() }))
    this.onEnd(id)
    return device
  }

  /** The ids of the meant devices, as far as they still have a right. */
  idsOf(isMeant: (device: Device) => boolean): string[] {
    return this.file.value.filter((device) => !device.revokedAt && isMeant(device)).map(({ id }) => id)
  }

  async purgeRevoked(): Promise<number> {
    const before = this.file.value.length
    await this.file.change((all) => all.filter(({ revokedAt }) => !revokedAt))
    return before - this.file.value.length
  }

  /** Written down now and then only: it happens with every call. */
  noteUse(id: string, way: Way, now = Date.now()): void {
    const transport = way === 'relay' ? 'relay' : 'direct'
    const last = this.#lastUses.get(id)
    const isDue = !last || now - last.writtenAt >= noteInterval || last.transport !== transport
    this.#lastUses.set(id, { at: now, writtenAt: isDue ? now : last.writtenAt, transport })
    if (!isDue) return
    const lastUse = { lastUsedAt: new Date(now).toISOString(), lastTransport: transport } as const
    // The list on screen has it from here. The file only keeps it over a restart.
    this.#update(id, (device) => ({ ...device, ...lastUse })).catch(() => {})
  }

  async #update(id: string, update: (device: Device) => Device): Promise<Client> {
    await this.file.change((all) => all.map((device) => (device.id === id ? update(device) : device)))
    const device = this.file.value.find((one) => one.id === id)
    if (!device) throw new HttpFailure(404, 'This device is not known here any more.', { code: 'gone' })
    return this.#describe(device)
  }

  #describe({ hash: _hash, dedupeKey: _key, isByPassword: _origin, madeBy: _maker, ...device }: Device): Client {
    const last = this.#lastUses.get(device.id)
    return last ? { ...device, lastUsedAt: new Date(last.at).toISOString(), lastTransport: last.transport } : device
  }
}
