import type { ConfigEntry, SkillInfo } from '@opencode/client'
import { randomUUID } from 'node:crypto'
import { dirname } from 'node:path'
import type { ConfigScope, ConfigWriteAnswer } from '../../src/contract/config'
import { serverTexts } from '../../src/contract/server-texts'
import { isBelow, isSameOrBelow, resolveLinks } from '../files/paths'
import { answerJson } from '../http/answer-json'
import { askOpenCode, readOpenCodeData } from '../opencode/ask-opencode'
import type { OpenCodeEvent } from '../opencode/link/open-code-link'
import { playsDemonstration } from '../opencode/plays-demonstration'
import type { MessageStream } from '../opencode/stream/message-stream'
import type { Services } from '../services'
import { listFiles } from './definitions/definitions'
import { inTurn } from './editing/text-file'
import type { ConfigTarget } from './places'

export type ConfigChange = {
  /** OpenCode's event for the list that was changed. */
  event:
    | 'agent.updated'
    | 'command.updated'
    | 'skill.updated'
    | 'mcp.status.changed'
    | 'plugin.updated'
    | 'provider.updated'
    | 'websearch.updated'
    | 'config.updated'
  data?: Record<string, unknown>
  /** Null: it concerns every folder. */
  directory: string | null
  /** The file or folder that was written. */
  path: string
}

/** Which file or folder was written, and whose. */
export type Written = { scope: ConfigScope; path: string }

/** Carries out a change when it is its turn, and answers when it is in force. */
export async function answerChange(
  services: Services,
  { directory }: ConfigTarget,
  notice: Pick<ConfigChange, 'event' | 'data'>,
  change: () => Promise<Written>,
): Promise<Response> {
  const { scope, path } = await inTurn(change)
  return answerJson(await takeEffect(services, { ...notice, path, directory: scope === 'project' ? directory : null }))
}

/** Before these changes the windows ask whether sessions at work may be stopped. */
const askedBefore: readonly ConfigChange['event'][] = ['mcp.status.changed', 'plugin.updated', 'websearch.updated']

/** Brings a saved change into force and tells the other windows of it. */
export async function takeEffect(services: Services, change: ConfigChange): Promise<ConfigWriteAnswer> {
  const notice = followNotice(services, change)
  // The demonstration agent reads the files whenever it is asked.
  const answer = playsDemonstration(services) ? {} : await bringIntoForce(services, change)
  // Told of it now, the windows would read OpenCode's old lists.
  if (answer.requiresManualRestart) notice.forget()
  else notice.ensure()
  return answer
}

async function bringIntoForce(services: Services, change: ConfigChange): Promise<ConfigWriteAnswer> {
  const { folders, stream } = services
  const options = { mayInterrupt: askedBefore.includes(change.event), onLater: () => publishChange(stream, change) }
  try {
    if (!(await folders.renew(change.directory, options)))
      return { requiresManualRestart: true, message: serverTexts['server.config.savedForLater'] }
    return (await isTakenUp(services, change)) ? {} : { requiresManualRestart: true }
  } catch {
    return { requiresManualRestart: true }
  }
}

/** OpenCode may read the files of another machine or user: then it will never know of this one. */
async function isTakenUp({ openCode }: Services, { event, directory, path }: ConfigChange): Promise<boolean> {
  const entries = await askOpenCode<ConfigEntry[]>(openCode, '/api/config', { directory })
  const read = await Promise.all(entries.flatMap((entry) => (entry.path ? [resolveLinks(entry.path)] : [])))
  if (await liesIn(read, path)) return true
  if (event !== 'skill.updated') return false
  const place = await resolveLinks(path)
  // Of the folders of other tools OpenCode tells only by the skills that it has found there.
  const skills = await readOpenCodeData<SkillInfo[]>(openCode, '/api/skill', directory)
  const used = await Promise.all(skills.map((skill) => resolveLinks(skill.path)))
  return used.some((file) => isBelow(file, place)) || (await listFiles(place)).length === 0
}

/** Also as a link that leads out of them: OpenCode follows it. */
async function liesIn(folders: readonly string[], path: string): Promise<boolean> {
  const place = await resolveLinks(path)
  if (folders.some((folder) => isSameOrBelow(place, folder))) return true
  const parent = dirname(path)
  return parent !== path && liesIn(folders, parent)
}

const longestSilence = 1_000

/** OpenCode tells of changed files itself, mostly. Only when it does not, this server does: windows read their lists once. */
function followNotice({ openCode, stream }: Services, change: ConfigChange) {
  let isTold = false
  const forget = openCode.onEvent((event) => {
    if (event.type === change.event && (event.location?.directory ?? null) === change.directory) isTold = true
  })
  const ensure = () => {
    const timer = setTimeout(() => {
      forget()
      if (!isTold) publishChange(stream, change)
    }, longestSilence)
    timer.unref()
  }
  return { forget, ensure }
}

function publishChange(stream: MessageStream, { event: type, data = {}, directory }: ConfigChange): void {
  const location = directory === null ? {} : { location: { directory } }
  const event: OpenCodeEvent = { id: `evt_${randomUUID()}`, created: Date.now(), type, data, ...location }
  // Windows take it for one of OpenCode's own, which have `data` in place of `properties`.
  stream.publish({ ...event, properties: {} }, directory ?? undefined)
}
