import { runtimeState } from './endpoint-state'

// In a browser the page knows its server by the address alone. Another one may answer there later: with other data, or another machine in
// another network. What the window shows and sends is not for that one.

let last: { runtimeKey: string; serverId: string } | null = null
let follower: (() => void) | null = null

export function noteServer(serverId: string): void {
  last = { runtimeKey: runtimeState().runtimeKey, serverId }
}

/** Who answered last, and is meant by what is written while nobody does. */
export function lastServerId(): string | undefined {
  return last?.runtimeKey === runtimeState().runtimeKey ? last.serverId : undefined
}

/** For whom calls to the page's own address are meant. Undefined: for whoever answers. */
export function meantServer(): string | undefined {
  const { apiBaseUrl, relayTunnel } = runtimeState()
  return follower && !apiBaseUrl && !relayTunnel ? lastServerId() : undefined
}

/** `onOther`: another server has refused a call. Answers how to stop. */
export function keepToPageServer(onOther: () => void): () => void {
  follower = onOther
  return () => {
    if (follower === onOther) follower = null
  }
}

export const tellOfOtherServer = (): void => follower?.()
