import { join } from 'node:path'
import { z } from 'zod'
import { scopeOfAddress } from '../http/address-calls'
import { arrivalOf } from '../http/arrival'
import type { Authority, Caller, Environment, Holder, SettingsFile, Way } from '../services'
import { JsonFile } from '../storage/json-file'
import { type Device, deviceRecord, Devices } from './devices'
import { GuessLimits } from './guess-limits'
import { type InterfacePassword, readInterfacePassword } from './interface-password'
import { Pairings } from './pairings'
import { type PasskeyRecord, passkeyRecord, Passkeys } from './passkeys'
import { Rights } from './rights'
import { readSessionCookie } from './session-cookie'
import { type SignInFile, signInRecord, SignIns } from './sign-ins'
import { UrlTokens } from './url-tokens'

/** Everything about who may be here. The other rooms know only `Authority` of it. */
export type AccessControl = Authority & {
  password: InterfacePassword
  limits: GuessLimits
  signIns: SignIns
  devices: Devices
  pairings: Pairings
  passkeys: Passkeys
  /** Ends every sign-in, and all tokens that were given for the password. */
  endByPassword(): Promise<void>
  close(): void
}

/** Nothing else happens when the time of a sign-in is up. */
const sweepInterval = 30_000

const everybodyHere: Holder = { kind: 'local', id: '' }

type Options = {
  environment: Pick<Environment, 'dataDirectory' | 'port' | 'uiPassword'>
  settings: Pick<SettingsFile, 'read' | 'onChange'>
  serverId: string
}

/** Without an interface password, whoever reaches the server from its own machine has authority. */
export async function openAuthority({ environment, settings, serverId }: Options): Promise<AccessControl> {
  const { dataDirectory, port } = environment
  const signInFile = await JsonFile.open<SignInFile>(join(dataDirectory, 'sign-ins.json'), { password: null, signIns: [] }, (raw) =>
    z.object({ password: z.string().nullable(), signIns: z.array(signInRecord) }).parse(raw))
  const deviceFile = await JsonFile.open<Device[]>(join(dataDirectory, 'devices.json'), [], (raw) => z.array(deviceRecord).parse(raw))
  const passkeyFile = await JsonFile.open<PasskeyRecord[]>(join(dataDirectory, 'passkeys.json'), [], (raw) => z.array(passkeyRecord).parse(raw))

  const rights = new Rights()
  const urlTokens = new UrlTokens()
  const password = await readInterfacePassword(environment, settings, signInFile.value.password)
  const signIns = new SignIns(signInFile, (id) => rights.end({ kind: 'session', id }))
  const devices = new Devices(deviceFile, (id) => rights.end({ kind: 'client', id }))

  const endByPassword = async () => {
    await Promise.all([signIns.end(() => true), devices.revokeByPassword()])
  }
  /** Whoever knows only the former password has no business here any more. */
  async function adoptPassword(): Promise<void> {
    const hash = password.hash()
    if (hash === signInFile.value.password) return
    rights.end(everybodyHere)
    await endByPassword()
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
    const caller = urlTokens.find(searchParams.get('mv_url_token') ?? '', scopeOfAddress(pathname))
    const isHere = caller && isValid(caller) && (caller.kind === 'client' || (caller.way === 'tunnel') === (way === 'tunnel'))
    return isHere && (caller.kind !== 'local' || way === 'machine') ? { ...caller, way } : null
  }

  function callerOfCookie(request: Request, way: Way): Caller | null {
    const cookie = way === 'relay' ? undefined : readSessionCookie(request, port)
    const signIn = cookie ? signIns.find(cookie, way) : null
    return signIn && rights.callerOf({ kind: 'session', id: signIn.id }, way)
  }

  /** Windows of the desktop and phone applications have no cookies of other servers. */
  function findGuest(token: string, way: Way): Holder | null {
    const signIn = way === 'tunnel' ? signIns.find(token, way) : null
    return signIn && { kind: 'session', id: signIn.id }
  }

  return {
    async identify(request, { allowUrlToken }) {
      const { way } = arrivalOf(request)
      const token = /^bearer +(.*)$/i.exec(request.headers.get('authorization') ?? '')?.[1]
      if (token !== undefined) {
        const device = devices.find(token)
        if (device) devices.noteUse(device.id, way)
        const holder = device ? { kind: 'client' as const, id: device.id } : findGuest(token, way)
        // Whoever sends a void one must learn that, to get rid of it.
        return holder && rights.callerOf(holder, way)
      }
      const caller = (allowUrlToken && callerOfToken(request, way)) || callerOfCookie(request, way)
      if (caller) return caller
      return way === 'machine' && isValid(everybodyHere) ? rights.callerOf(everybodyHere, way) : null
    },
    holdsUrlToken: (request) => callerOfToken(request, arrivalOf(request).way) !== null,
    mintUrlToken: (caller, scope) => urlTokens.mint(caller, scope),
    isValid,
    noteUse({ kind, id, way }) {
      if (kind === 'client') devices.noteUse(id, way)
    },
    password,
    limits: new GuessLimits(),
    signIns,
    devices,
    pairings: new Pairings(devices),
    passkeys: new Passkeys(passkeyFile, serverId),
    endByPassword,
    close: () => clearInterval(sweep),
  }
}
