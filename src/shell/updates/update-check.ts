/*
 * Asks the server whether there is an update, for this client or for the server itself. Both ways
 * build a query and share `ask`, which checks the answer against the schema.
 */
import { updateCheckSchema, type UpdateCheckResult } from '../../contract/updates'
import { isRecord } from '../../lib/is-record'
import { buildAppDescriptorQuery, type ClientSurface } from '../../runtime/app-descriptor'
import { callServer } from '../../runtime/call-server'
import { readHostGlobal } from '../../runtime/host-globals'
import { useUIStore } from '../ui-store'

export const updateCheckPath = '/api/morvalen/update-check'

/** For this kind of client. */
export function fetchUpdateCheck(kind: ClientSurface, currentVersion?: string): Promise<UpdateCheckResult> {
  const query = buildAppDescriptorQuery(kind, useUIStore.getState().reportUsage)
  const editor = kind === 'vscode' ? readHostGlobal('__VSCODE_CONFIG__') : null
  // The version handed in comes first, then that of the editor extension. If neither is a
  // non-empty text, the query goes without one.
  const version = currentVersion ?? (isRecord(editor) ? editor.extensionVersion : undefined)
  if (typeof version === 'string' && version) query.set('currentVersion', version)
  return ask(query, 'low')
}

/** For the server that the window talks to, whatever the window is. */
export function fetchServerUpdateCheck(): Promise<UpdateCheckResult> {
  // Sends no version and passes false for usage reporting, whatever the user's setting.
  return ask(buildAppDescriptorQuery('web', false), 'auto')
}

function ask(query: URLSearchParams, priority: RequestPriority): Promise<UpdateCheckResult> {
  return callServer(updateCheckPath, updateCheckSchema, { query, priority })
}
