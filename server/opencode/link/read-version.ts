import { isTooOld, minimumVersion } from '../versions'
import { sendRequest, type Target } from './http-request'

const longestHealthCheck = 10_000

/** What diagnostics call it. "incompatible": it is OpenCode, but too old. */
type Kind = 'refused' | 'incompatible' | 'foreign' | 'unhealthy'

/** Why OpenCode can't be used, with what to do about it. */
export class UnusableOpenCode extends Error {
  constructor(
    readonly kind: Kind,
    message: string,
    /** Of an OpenCode that is too old. */
    readonly version: string | null = null,
  ) {
    super(message)
  }
}

type Options = {
  /** As the environment names it; missing for a program that this server has started. */
  address?: string | null
  closing?: AbortSignal
}

/** The version of the OpenCode that answers there. Rejects with a sentence for the user when it can't be used. */
export async function readVersion(target: Target, { address = null, closing }: Options = {}): Promise<string> {
  const signal = AbortSignal.any([AbortSignal.timeout(longestHealthCheck), ...(closing ? [closing] : [])])
  const ask = async (path: string) => {
    const response = await sendRequest(target, path, { signal })
    return { status: response.status, body: (await response.json().catch(() => null)) as Record<string, unknown> | null }
  }
  const { status, body } = await ask('/api/info')
  const place = address === null ? 'This program' : `The program at ${address}`
  if (status === 401) {
    const trouble =
      address === null
        ? 'does not accept the password: start it again'
        : target.authorization
          ? 'does not accept the password: correct it in OPENCODE_URL'
          : 'asks for a password: add it to OPENCODE_URL, as in http://opencode:PASSWORD@localhost:4096'
    throw new UnusableOpenCode('refused', `${place} ${trouble}.`)
  }
  if (typeof body?.version === 'string' && typeof body.pid === 'number') {
    if (isTooOld(body.version)) throw describeOld(body.version, place)
    if (status < 400) return body.version
    const trouble = status === 500 ? 'could not start: its own log says why' : 'is still starting: wait a moment'
    throw new UnusableOpenCode('unhealthy', `OpenCode ${trouble}.`)
  }
  if (status >= 500) throw new UnusableOpenCode('unhealthy', `${place} answers with error ${status}: look whether OpenCode runs there.`)
  // The betas of OpenCode 2 have the first of these calls, OpenCode 1 has the second.
  for (const path of ['/api/health', '/global/health']) {
    const { body: health } = await ask(path)
    if (typeof health?.healthy === 'boolean' && typeof health.version === 'string') throw describeOld(health.version, place, true)
  }
  throw describeForeign(address)
}

export function describeForeign(address: string | null): UnusableOpenCode {
  const message =
    address === null
      ? 'This program is not OpenCode: enter the path of the program “opencode”.'
      : `The program at ${address} is not OpenCode: correct the address in OPENCODE_URL.`
  return new UnusableOpenCode('foreign', message)
}

/** `isUnreleased`: it does not speak as the releases of OpenCode 2 do, whatever its number is. */
export function describeOld(version: string, place = 'This program', isUnreleased = version.includes('-')): UnusableOpenCode {
  const step = `${minimumVersion} or newer`
  const message = /^v?1\./.test(version)
    ? `${place} is OpenCode ${version}: install OpenCode 2, in version ${step}.`
    : isUnreleased
      ? `${place} is a beta of OpenCode 2 (${version}): install the release, in version ${step}.`
      : `${place} is OpenCode ${version}, which is too old: update it to ${step}.`
  return new UnusableOpenCode('incompatible', message, version)
}
