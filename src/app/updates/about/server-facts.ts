/*
 * Reads the server's system info, health and OpenCode version side by side and offers them to
 * React as one value. The hook owns an abort controller for each attempt; a retry raises the
 * attempt number, which ends the old read and starts a new one.
 */
import { useEffect, useState } from 'react'
import { serverHealth, systemInfo, type ServerHealth, type SystemInfo } from '../../../contract/access'
import { opencodeClient } from '../../../runtime/opencode/client'
import { runtimeFetch } from '../../../runtime/request'

export type ServerFacts = { system: SystemInfo; health: ServerHealth; /** Null while it isn't running. */ openCodeVersion: string | null }

async function readServerFacts(signal: AbortSignal): Promise<ServerFacts> {
  const read = async (path: string) => {
    const response = await runtimeFetch(path, { headers: { Accept: 'application/json' }, signal })
    if (!response.ok) throw new Error(`The server answered ${response.status}`)
    return response.json() as Promise<unknown>
  }
  // A failure here becomes null instead of rejecting, so a stopped OpenCode doesn't cost the other
  // two answers. If either of those fails, the whole read does.
  const readVersion = opencodeClient
    .getSdkClient()
    .server.info({ signal })
    .then(
      ({ version }) => version,
      () => null,
    )
  const [system, health, openCodeVersion] = await Promise.all([read('/api/system/info'), read('/health'), readVersion])
  return { system: systemInfo.parse(system), health: serverHealth.parse(health), openCodeVersion }
}

/** Undefined while they are read, null when the server can't be asked. */
export function useServerFacts(): [facts: ServerFacts | null | undefined, retry: () => void] {
  const [facts, setFacts] = useState<ServerFacts | null>()
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    const stopped = new AbortController()
    const { signal } = stopped
    // An aborted read rejects too; without this test its null would overwrite the state of the
    // attempt that follows.
    const tell = (found: ServerFacts | null) => !signal.aborted && setFacts(found)
    readServerFacts(signal).then(tell, () => tell(null))
    return () => stopped.abort()
  }, [attempt])
  const retry = () => {
    setFacts(undefined)
    setAttempt(attempt + 1)
  }
  return [facts, retry]
}
