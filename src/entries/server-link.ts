import type { z } from 'zod'
import { openCodeInfo, serverVersion } from '../contract/access'
import { openCodeCompatibility } from '../contract/opencode'
import { getApiBaseUrl, onRuntimeEndpointChanged } from '../runtime/endpoint'
import { runtimeFetch } from '../runtime/request'
import { pageOrigin } from '../runtime/server-address'
import { clearRuntimeUrlToken, ensureRealtimeAuthToken } from '../runtime/url-token'
import { getRuntimeUrls } from '../runtime/urls'

export type ServerFacts = {
  address: string
  version: string
  /** Null while no agent answers. */
  agent: { isDemonstration: boolean; version: string; needsVersion?: string } | null
}

export type ServerLink = {
  state: 'connecting' | 'connected' | 'lost' | 'locked'
  /** What the server last said; kept while it is away. */
  facts: ServerFacts | null
}

const retryDelay = 1500
const signInDelay = 10_000

/** Reports how the window stands with its server, and connects again by itself. Answers the function that stops it. */
export function followServer(report: (link: ServerLink) => void): () => void {
  let facts: ServerFacts | null = null
  let stream: EventSource | null = null
  let timer: ReturnType<typeof setTimeout> | undefined
  /** Raised when a connection ends: what still runs for it must not report any more. */
  let round = 0

  const end = () => {
    round += 1
    clearTimeout(timer)
    stream?.close()
    stream = null
  }
  const tryAgain = (state: 'lost' | 'locked') => {
    end()
    report({ state, facts })
    timer = setTimeout(connect, state === 'locked' ? signInDelay : retryDelay)
  }
  const showConnected = () => {
    report({ state: 'connected', facts })
    // An agent that is only starting up is worth asking for sooner than the next heartbeat.
    clearTimeout(timer)
    if (!facts?.agent) timer = setTimeout(refresh, retryDelay)
  }
  const refresh = async () => {
    const current = round
    const answer = await readServerFacts().catch(() => null)
    if (!answer || current !== round) return
    facts = answer
    showConnected()
  }
  const connect = async () => {
    const current = round
    try {
      const answer = await readServerFacts()
      await ensureRealtimeAuthToken()
      if (current !== round) return
      facts = answer
    } catch (error) {
      if (current === round) tryAgain(error instanceof SignInNeeded ? 'locked' : 'lost')
      return
    }
    stream = new EventSource(getRuntimeUrls().sse('/api/morvalen/events'), { withCredentials: true })
    stream.onopen = showConnected
    // Every heartbeat is a good moment to ask again which agent answers.
    stream.onmessage = ({ data }) => {
      if (String(data).includes('"morvalen:heartbeat"')) void refresh()
    }
    stream.onerror = () => {
      // A server that was started again doesn't know the old token.
      clearRuntimeUrlToken()
      tryAgain('lost')
    }
  }

  const stopListening = onRuntimeEndpointChanged(() => {
    end()
    facts = null
    report({ state: 'connecting', facts })
    void connect()
  })
  void connect()
  return () => {
    stopListening()
    end()
  }
}

class SignInNeeded extends Error {}

async function readServerFacts(): Promise<ServerFacts> {
  const [server, state, info] = await Promise.all([
    readJson('/api/version', serverVersion),
    readJson('/api/opencode/compatibility', openCodeCompatibility),
    readJson('/api/info', openCodeInfo).catch(() => null),
  ])
  const agent = state.state !== 'unavailable' && info && {
    isDemonstration: state.installation === 'bundled',
    version: info.version,
    ...(state.state === 'incompatible' && { needsVersion: state.minimumVersion ?? '2' }),
  }
  return { address: getApiBaseUrl() || pageOrigin(), version: server.version, agent: agent || null }
}

async function readJson<Answer>(path: string, schema: z.ZodType<Answer>): Promise<Answer> {
  const response = await runtimeFetch(path)
  if (response.status === 401) throw new SignInNeeded()
  if (!response.ok) throw new Error(`${path} answered ${response.status}`)
  return schema.parse(await response.json())
}
