import { pageServerMeta } from '../contract/meant-server'
import { isRecord } from '../lib/is-record'
import { readJson, readText, writeText } from './browser-storage'
import { runtimeState } from './endpoint-state'

// In a browser the page knows its server by the address alone. Another one may answer there later: with other data, or another machine in
// another network. What the window shows and sends is not for that one.

let last: { runtimeKey: string; serverId: string } | null = null
let follower: (() => void) | null = null
/** The page names its server: nobody else is asked anything, from the first call on. */
let isNamed = false
/** Another server has refused a call before there was a follower. */
let hasMissed = false

/** What the browser keeps is found by the page's address. The first server that was known there has it so, each further one with a mark. */
const marksKey = 'morvalen.pageServers'
const lastMarkKey = 'morvalen.pageServers.last'
let ownMark = ''

function readMarks(): Record<string, string> {
  const stored = readJson(marksKey)
  return isRecord(stored) ? (stored as Record<string, string>) : {}
}

/** Who sent the page, which the browser may have had for a while. `mark` belongs to the key of the window's server. */
export function readPageServer(): { serverId: string; mark: string } | null {
  const meta = globalThis.document?.querySelector<HTMLMetaElement>(`meta[name="${pageServerMeta}"]`)
  const [serverId, ...formerIds] = meta?.content.split(' ') ?? []
  if (!serverId) return null
  const marks = readMarks()
  const known = [serverId, ...formerIds].find((id) => id in marks)
  ownMark = known ? marks[known]! : Object.keys(marks).length === 0 ? '' : `#${serverId}`
  isNamed = true
  keepMark(serverId)
  return { serverId, mark: ownMark }
}

function keepMark(serverId: string): void {
  const marks = readMarks()
  if (marks[serverId] !== ownMark) writeText(marksKey, JSON.stringify({ ...marks, [serverId]: ownMark }))
}

/** Whether this tab, or the last one, had another server at this address. Says so once. */
export function noteServerChange(): boolean {
  if (!isNamed) return false
  const last = readText(lastMarkKey, 'sessionStorage') ?? readText(lastMarkKey) ?? ''
  writeText(lastMarkKey, ownMark, 'sessionStorage')
  writeText(lastMarkKey, ownMark)
  return last !== ownMark
}

export function noteServer(serverId: string): void {
  last = { runtimeKey: runtimeState().runtimeKey, serverId }
  // Only the page's own server answers. It may have taken another identity.
  if (isNamed) keepMark(serverId)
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
