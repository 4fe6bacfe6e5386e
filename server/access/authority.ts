import { join } from 'node:path'
import { z } from 'zod'
import type { Client } from '../../src/contract/devices'
import { urlTokenParameter } from '../../src/contract/url-token'
import { windowHeader } from '../../src/contract/window-header'
import { decodeAddress } from '../../src/lib/decode-address'
import { needsSignature, scopeOfAddress } from '../http/address-calls'
import { arrivalOf } from '../http/arrival'
import type { Environment } from '../environment'
import type { Log } from '../log'
import type { SettingsFile } from '../settings/settings-file'
import { JsonFile } from '../storage/json-file'
import type { Authority, Caller, Holder, Way } from './caller'
import { type Device, deviceRecord, Devices, type NewDevice } from './devices'
import { type Guesser, GuessLimits } from './guess-limits'
import { type InterfacePassword, readInterfacePassword } from './interface-password'
import { Pairings } from './pairings'
import { type PasskeyRecord, passkeyRecord, Passkeys } from './passkeys'
import { Rights } from './rights'
import { readSessionCookies } from './session-cookie'
import { type SignInFile, signInRecord, SignIns } from './sign-ins'
import { UrlTokens } from './url-tokens'

/** Everything about who may be here. The other rooms know only `Authority` of it. */
export type AccessControl = Authority & {
  password: InterfacePassword
  limits: GuessLimits
  /** Whom a try to sign in counts for. */
  guesserOf(request: Request): Guesser
  /** What a device is called that shows its former token. */
  formerLabelOf(request: Request): string | undefined
  signIns: SignIns
  devices: Devices
  pairings: Pairings
  passkeys: Passkeys
  /** The device that somebody came by, also with a passkey that it has made: what they make here ends with it. */
  deviceOf(holder: Holder): string | undefined
  /** With what a device ends that they make here: with the passkey that they came by, or with the device behind that. */
  makerFor(holder: Holder): string | undefined
  /** The one that others came by in the end. Whoever removes it is told whom it has invited. */
  firstDeviceOf(holder: Holder): string | undefined
  /** `ended`: of whoever makes it. */
  addDevice(device: NewDevice, ended?: AbortSignal): ReturnType<Devices['add']>
  /** Ends every sign-in, and all tokens that were given for the password. */
  endByPassword(): Promise<void>
  /** Takes the right from a device, and from all that it has made for itself. */
  revokeDevice(id: string): Promise<Client>
  /** The same for a passkey. `spared`: whoever removes it stays signed in. */
  removePasskey(id: string, spared?: Holder): Promise<void>
  close(): void
}

/** Nothing else happens when the time of a sign-in is up. */
const sweepInterval = 30_000

const everybodyHere: Holder = { kind: 'local', id: '' }

type Options = {
  environment: Pick<Environment, 'dataDirectory' | 'port' | 'uiPassword'>
  settings: Pick<SettingsFile, 'read' | 'onChange'>
  serverId: string
  log: Log
}

/**
 * Decides who counts as the user. Without an interface password these are the windows of this machine: `windowHeader` tells them from web
 * tools, pictures and links, and `readArrival` from those of its other accounts. With one they are browsers that have signed in, as long
 * as they show cookie and key. Devices with a token of their own get in either way, and URL tokens speak for whoever has asked for them.
 */
export async function openAuthority({ environment, settings, serverId, log }: Options): Promise<AccessControl> {
  const { dataDirectory, port } = environment
  const signInFile = await JsonFile.open<SignInFile>(join(dataDirectory, 'sign-ins.json'), { password: null, signIns: [] }, (raw) =>
    z.object({ password: z.string().nullable(), signIns: z.array(signInRecord) }).parse(raw),
  )
  const deviceFile = await JsonFile.open<Device[]>(join(dataDirectory, 'devices.json'), [], (raw) => z.array(deviceRecord).parse(raw))
  const passkeyFile = await JsonFile.open<PasskeyRecord[]>(join(dataDirectory, 'passkeys.json'), [], (raw) =>
    z.array(passkeyRecord).parse(raw),
  )

  const rights = new Rights()
  const urlTokens = new UrlTokens()
  const password = await readInterfacePassword(environment, settings, signInFile.value.password)
  const signIns = new SignIns(signInFile, (id) => rights.end({ kind: 'session', id }))
  const devices = new Devices(deviceFile, (id) => rights.end({ kind: 'client', id }))
  const passkeys = new Passkeys(passkeyFile, serverId)

  const deviceOf = ({ kind, id }: Holder) => {
    if (kind !== 'session') return kind === 'client' ? id : undefined
    const { deviceId, passkeyId } = signIns.originOf(id)
    // Sign-ins of earlier versions name only the passkey.
    return deviceId ?? (passkeyId === undefined ? undefined : passkeys.makerOf(passkeyId))
  }
  const makerFor = (holder: Holder) => {
    const { passkeyId } = holder.kind === 'session' ? signIns.originOf(holder.id) : {}
    return passkeyId !== undefined && passkeys.has(passkeyId) ? passkeyId : deviceOf(holder)
  }
  /** Devices and passkeys, each made by the next one. */
  function listMakers(last: string | undefined): string[] {
    const makers = new Set(last === undefined ? [] : [last])
    for (const id of makers) {
      const maker = devices.makerOf(id) ?? passkeys.makerOf(id)
      if (maker !== undefined) makers.add(maker)
    }
    return [...makers]
  }

  /** Nobody stays by what a device or passkey has made for them. */
  async function endMadeBy(id: string, spared?: Holder): Promise<void> {
    await signIns.end((one) => (one.passkeyId === id || one.deviceId === id) && one.id !== spared?.id)
    for (const passkey of await passkeys.remove(({ madeBy }) => madeBy === id)) await endMadeBy(passkey, spared)
    for (const device of devices.idsOf(({ madeBy }) => madeBy === id)) await revokeDevice(device)
  }
  async function revokeDevice(id: string): Promise<Client> {
    const device = await devices.revoke(id)
    await endMadeBy(id)
    return device
  }
  const endByPassword = async () => {
    await signIns.end(() => true)
    for (const id of devices.idsOf(({ isByPassword }) => isByPassword)) await revokeDevice(id)
  }
  /** Whoever knows only the former password has no business here any more. */
  async function adoptPassword(): Promise<void> {
    const hash = password.hash()
    if (hash === signInFile.value.password) return
    log.info('access', hash === null ? 'The password was removed' : 'There is a new password')
    rights.end(everybodyHere)
    await endByPassword()
    for (const passkey of await passkeys.remove(({ madeBy }) => madeBy === undefined)) await endMadeBy(passkey)
    // Last, so that a crash in between has it done at the next start.
    await signInFile.change((value) => ({ ...value, password: hash }))
  }
  await adoptPassword()
  settings.onChange((keys) => {
    if (keys.has('desktopUiPassword')) void adoptPassword()
  })

  const sweep = setInterval(() => void signIns.end(() => false), sweepInterval).unref()

  const isValid = ({ kind, id }: Holder) => {
    if (kind === 'local') return password.hash() === null
    return kind === 'session' ? signIns.isValid(id) : devices.isValid(id)
  }

  function callerOfToken(request: Request, way: Way): Caller | null {
    const { pathname, searchParams } = new URL(request.url)
    // As the calls are found: "%72aw" is "raw", too.
    const path = decodeAddress(pathname)
    const caller = needsSignature(path)
      ? urlTokens.findSigner(path, searchParams)
      : urlTokens.find(searchParams.get(urlTokenParameter) ?? '', scopeOfAddress(path))
    const isHere = caller && isValid(caller) && (caller.kind === 'client' || (caller.way === 'tunnel') === (way === 'tunnel'))
    return isHere && (caller.kind !== 'local' || way === 'machine') ? { ...caller, way } : null
  }

  function callerOfCookie(request: Request, way: Way): Caller | null {
    for (const cookie of way === 'relay' ? [] : readSessionCookies(request, port)) {
      const signIn = signIns.find(cookie, way, request.headers.get(windowHeader))
      if (signIn) return rights.callerOf({ kind: 'session', id: signIn.id }, way)
    }
    return null
  }

  /** Windows of the desktop and phone applications have no cookies of other servers. */
  function findGuest(token: string, way: Way): Holder | null {
    const signIn = way === 'tunnel' ? signIns.find(token, way, null) : null
    return signIn && { kind: 'session', id: signIn.id }
  }

  const shownToken = (request: Request) => /^bearer +(.*)$/i.exec(request.headers.get('authorization') ?? '')?.[1]

  function findCaller(request: Request, way: Way, allowUrlToken: boolean): Caller | null {
    const token = shownToken(request)
    if (token !== undefined) {
      const device = devices.find(token)
      if (device) devices.noteUse(device.id, way)
      const holder = device ? { kind: 'client' as const, id: device.id } : findGuest(token, way)
      // Whoever sends a void one must learn that, to get rid of it.
      return holder && rights.callerOf(holder, way)
    }
    const caller = (allowUrlToken && callerOfToken(request, way)) || callerOfCookie(request, way)
    if (caller) return caller
    const isWindowHere = way === 'machine' && request.headers.has(windowHeader)
    return isWindowHere && isValid(everybodyHere) ? rights.callerOf(everybodyHere, way) : null
  }

  return {
    async identify(request, { allowUrlToken }) {
      const { way, onAuthority } = arrivalOf(request)
      const caller = findCaller(request, way, allowUrlToken)
      if (caller) onAuthority?.(caller)
      return caller
    },
    holdsUrlToken: (request) => callerOfToken(request, arrivalOf(request).way) !== null,
    mintUrlToken: (caller, scope) => urlTokens.mint(caller, scope),
    isValid,
    noteUse({ kind, id, way }) {
      if (kind === 'client') devices.noteUse(id, way)
    },
    password,
    limits: new GuessLimits(),
    guesserOf(request) {
      const windowKey = request.headers.get(windowHeader) ?? ''
      const known = signIns.isOwnKey(windowKey) ? windowKey : devices.findFormer(shownToken(request) ?? '')?.id
      return { ...arrivalOf(request), known }
    },
    formerLabelOf: (request) => devices.findFormer(shownToken(request) ?? '')?.label,
    signIns,
    devices,
    pairings: new Pairings(devices),
    passkeys,
    deviceOf,
    makerFor,
    firstDeviceOf: (holder) => listMakers(deviceOf(holder)).findLast((id) => devices.isValid(id)),
    addDevice(device, ended) {
      const former = devices.idOf(device.dedupeKey)
      // A device that renews its own token ends with its maker as before.
      const isOwn = former !== undefined && listMakers(device.madeBy).includes(former)
      return devices.add(isOwn ? { ...device, madeBy: devices.makerOf(former) } : device, ended)
    },
    endByPassword,
    revokeDevice,
    async removePasskey(id, spared) {
      await passkeys.remove((one) => one.id === id)
      await endMadeBy(id, spared)
    },
    close: () => clearInterval(sweep),
  }
}
