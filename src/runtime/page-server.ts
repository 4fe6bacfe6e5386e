import { pageServerMeta } from '../contract/meant-server'
import { readText, writeText } from './browser-storage'
import { runtimeState } from './endpoint-state'

// In a browser the page knows its server by the address alone. Another one may answer there later: with other data, or another machine in
// another network. What the window shows and sends is not for that one.

let last: { runtimeKey: string; serverId: string } | null = null
let follower: (() => void) | null = null
/** The page names its server: nobody else is asked anything, from the first call on. */
let isNamed = false
/** Another server has refused a call before there was a follower. */
let hasMissed = false

const ownerKey = 'morvalen.pageServer'
const lastKey = 'morvalen.pageServer.last'

/**
 * Who sent the page, which the browser may have had for a while. What it keeps is found by the page's address, and belongs to the server
 * that was first known there: another one has a `mark` to be kept apart by.
 */
export function readPageServer(): { serverId: string; mark: string } | null {
  const { serverId, firstId } = readIds()
  if (!serverId || !firstId) return null
  isNamed = true
  const owner = readText(ownerKey)
  if (owner === null) writeText(ownerKey, firstId)
  return { serverId, mark: owner === null || owner === firstId ? '' : `#${firstId}` }
}

function readIds() {
  const meta = globalThis.document?.querySelector<HTMLMetaElement>(`meta[name="${pageServerMeta}"]`)
  const [serverId, firstId] = meta?.content.split(' ') ?? []
  return { serverId, firstId }
}

/** Whether this tab, or the last one, had another server at this address. Says so once. */
export function noteServerChange(): boolean {
  const { firstId } = readIds()
  if (!firstId) return false
  const last = readText(lastKey, 'sessionStorage') ?? readText(lastKey) ?? readText(ownerKey)
  writeText(lastKey, firstId, 'sessionStorage')
  writeText(lastKey, firstId)
  return last !== null && last !== firstId
}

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
  return (follower || isNamed) && !apiBaseUrl && !relayTunnel ? lastServerId() : undefined
}

/** `onOther`: another server has refused a call. Answers how to stop. */
export function keepToPageServer(onOther: () => void): () => void {
  follower = onOther
  if (hasMissed) onOther()
  return () => {
    if (follower === onOther) follower = null
  }
}

export function tellOfOtherServer(): void {
  if (follower) follower()
  else hasMissed = true
}
