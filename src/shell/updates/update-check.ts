import { updateCheckSchema, type UpdateCheckResult } from '../../contract/updates'
import { isRecord } from '../../lib/is-record'
import { buildAppDescriptorQuery, type ClientSurface } from '../../runtime/app-descriptor'
import { readHostGlobal } from '../../runtime/host-globals'
import { runtimeFetch } from '../../runtime/request'
import { useUIStore } from '../ui-store'

export const updateCheckPath = '/api/morvalen/update-check'

function normalizeUpdateCheckResult(reply: unknown): UpdateCheckResult {
  return updateCheckSchema.parse(isRecord(reply) ? reply : {})
}

/** For this kind of client. Rejects with a sentence that can be shown. */
export function fetchUpdateCheck(kind: ClientSurface, currentVersion?: string): Promise<UpdateCheckResult> {
  const query = buildAppDescriptorQuery(kind, useUIStore.getState().reportUsage)
  const editor = kind === 'vscode' ? readHostGlobal('__VSCODE_CONFIG__') : null
  const version = currentVersion ?? (isRecord(editor) ? editor.extensionVersion : undefined)
  if (typeof version === 'string' && version) query.set('currentVersion', version)
  return ask(query, 'low')
}

/** For the server that the window talks to, whatever the window is. */
export function fetchServerUpdateCheck(): Promise<UpdateCheckResult> {
  return ask(buildAppDescriptorQuery('web', false), 'auto')
}

async function ask(query: URLSearchParams, priority: RequestPriority): Promise<UpdateCheckResult> {
  const response = await runtimeFetch(`${updateCheckPath}?${query}`, { headers: { Accept: 'application/json' }, priority })
  const reply: unknown = await response.json().catch(() => null)
  if (response.ok) return normalizeUpdateCheckResult(reply)
  throw new Error(isRecord(reply) && typeof reply.error === 'string' ? reply.error : `Server responded with ${response.status}`)
}
