/*
 * Offers the tools of active extensions to the agent, with one server for each extension, and
 * answers the calls that come back. `offer` hands out an address and an authorization, and
 * `answer` demands that same authorization first. Both look the extension up anew through `#find`,
 * so a change counts from the next call.
 */
import { createHash, randomBytes, timingSafeEqual } from 'node:crypto'
import { isGuestActive } from '../../src/contract/extensions'
import { offerServer } from '../agent-tools/offer-tools'
import { ownAddress } from '../agent-tools/routes'
import { HttpFailure } from '../http/failure'
import type { Services } from '../services'
import type { Extension, InstalledExtensions } from './installed'
import type { RunningServices } from './running-services'

export const extensionToolsPath = '/api/agent-tools/extensions/'

/** The agent knows the tools of an extension as "extension-<id>_<tool>": people may have an MCP server that is called like it. */
export class ExtensionTools {
  /**
   * Made anew for each instance, so one from before a restart is no longer accepted.
   */
  readonly #authorization = `Bearer ${randomBytes(32).toString('base64url')}`
  readonly #offered = new Map<string, () => void>()

  constructor(
    private readonly services: Services,
    private readonly extensions: InstalledExtensions,
    private readonly running: RunningServices,
  ) {
    for (const { id } of extensions.list().guests) this.offer(id)
  }

  /** Also when it has no tools any more: OpenCode still knows the old ones then. */
  offer(id: string): void {
    const offerAgain = this.#offered.get(id)
    if (offerAgain) return offerAgain()
    // Without usable tools nothing is offered at first. Once offered, a server stays and is only
    // marked as disabled.
    if (!this.#find(id)) return
    const url = `${ownAddress(this.services.environment)}${extensionToolsPath}${id}`
    const server = offerServer(this.services, `extension-${id}`, () => ({
      url,
      authorization: this.#authorization,
      isDisabled: this.#find(id) === null,
    }))
    this.#offered.set(id, server.offerAgain)
  }

  async answer(id: string, request: Request): Promise<Response> {
    const shown = request.headers.get('authorization') ?? ''
    // `timingSafeEqual` throws when the lengths differ. Digests have 32 bytes whatever was sent,
    // so a short or missing header ends in a 401 too.
    if (!timingSafeEqual(digest(shown), digest(this.#authorization))) throw new HttpFailure(401, 'This is for the agent alone.')
    if (request.method !== 'POST') return new Response(null, { status: 405, headers: { allow: 'POST' } })
    const { answerToolRequest } = await import('./answer-tools')
    return answerToolRequest(request, id, this.#find(id), this.running)
  }

  /** An extension whose tools may be used now. */
  #find(id: string): Extension | null {
    const extension = this.extensions.get(id)
    const isUsable = extension !== null && isGuestActive(extension.guest) && extension.manifest.contributes.tools.length > 0
    return isUsable ? extension : null
  }
}

function digest(text: string): Buffer {
  return createHash('sha256').update(text).digest()
}
