import { EventEmitter, once } from 'node:events'
import { isDeepStrictEqual } from 'node:util'
import { agentToolPrefix } from '../../src/contract/agent-tools'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import type { OpenCodeEvent, OpenCodeLink } from '../opencode/link/open-code-link'
import type { SessionCall } from './agent-tool'

/** The request and the event travel by different roads. */
const usualWait = 300
const longestWait = 2_000

/** `input` comes with the second event. */
type OpenCall = { call: SessionCall; name: string; input?: unknown }

/** A request of the agent names no session. Its events do, for a call with the same name and input. */
export class OpenCalls {
  /** By id. */
  readonly #calls = new Map<string, OpenCall>()
  readonly #changes = new EventEmitter().setMaxListeners(0)

  constructor(openCode: Pick<OpenCodeLink, 'onEvent' | 'onGap'>) {
    openCode.onEvent((event) => this.#hear(event))
    openCode.onGap((space) => space === null && this.#calls.clear())
  }

  /** Several agents with the same task often do the same at once, mostly each in a folder of its own. */
  async claim(tool: string, input: unknown, folder: string): Promise<SessionCall | null> {
    const isAlike = (open: OpenCall) => open.name === agentToolPrefix + tool && isDeepStrictEqual(open.input, input)
    const isSame = (open: OpenCall) => open.call.directory === folder && isAlike(open)
    return (await this.#take(isSame, usualWait)) ?? this.#take(isAlike, longestWait)
  }

  /** Each call is handed out once, so that two alike don't become one. */
  async #take(fits: (open: OpenCall) => boolean, wait: number): Promise<SessionCall | null> {
    const signal = AbortSignal.timeout(wait)
    do {
      const found = [...this.#calls.values()].find(fits)
      if (found && this.#calls.delete(found.call.id)) return found.call
    } while (await once(this.#changes, 'called', { signal }).catch(() => null))
    return null
  }

  #hear({ type, data, location }: OpenCodeEvent): void {
    // The tools are not offered there.
    if (spaceIdOfDirectory(location?.directory)) return
    const { id, sessionID, name } = data as { id: string; sessionID: string; name: string }
    if (type === 'session.tool.input.started' && name.startsWith(agentToolPrefix)) {
      this.#calls.set(id, { call: { id, sessionID, directory: location?.directory }, name })
    } else if (type === 'session.tool.called' && this.#calls.has(id)) {
      this.#calls.get(id)!.input = data.input
      this.#changes.emit('called')
    } else if (type === 'session.tool.success' || type === 'session.tool.failed') {
      this.#calls.delete(id)
    }
  }
}
