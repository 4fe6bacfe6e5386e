import { spaceIdOfDirectory } from '../contract/space-folders'
import { decodeAddress } from '../lib/decode-address'

// Windows ask the same of every folder that they show, again and again. Where an isolated space can't answer, that ends here as it
// would at the server. Once the space runs, `spaces/state/space-follower.tsx` has all of it asked anew.

/** "unready": it has never run. */
type SpaceState = 'unready' | 'running' | 'still'

const spaces = new Map<string, SpaceState>()

/** Takes the whole list. What is missing in it has gone. */
export function enterSpaceStates(listed: ReadonlyMap<string, SpaceState>): void {
  for (const [id, state] of spaces) if (state === 'running') spaces.set(id, 'still')
  for (const [id, state] of listed) spaces.set(id, state)
}

/** The window goes to another server. */
export function forgetSpaceStates(): void {
  spaces.clear()
}

const askedOfFiles = /^\/api\/(fs\/list|git\/(network-operations|project-repositories|remotes|status)|source-control\/binding)(?=[/?]|$)/
/** Of a space that stands still the server knows what its agent has answered last. */
const askedOfAgent = /^\/api\/(agent|command|location|mcp|model|vcs)(?=[/?]|$)/

/** Null for what has to be sent. */
export function answerForStillSpace(path: string | null, readHeaders: () => [name: string, value: string][]): Response | null {
  if (spaces.size === 0 || path === null) return null
  const isOfAgent = askedOfAgent.test(path)
  if (!isOfAgent && !askedOfFiles.test(path)) return null
  const [, directory = ''] = readHeaders().find(([name]) => name.toLowerCase() === 'x-opencode-directory') ?? []
  const state = spaces.get(spaceIdOfDirectory(decodeAddress(directory)) ?? '')
  if (state !== 'unready' && (state !== 'still' || isOfAgent)) return null
  return Response.json({ error: 'This isolated space is not running.', code: 'space_not_running' }, { status: 409 })
}
