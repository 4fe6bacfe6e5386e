/*
 * Checks a draft before it is saved and gives the key of the first problem found: the name, then
 * the command or URL, then the numbers.
 */
import type { McpServerDraft } from '../../../config/catalogues/mcp-servers'
import type { TranslationKey } from '../../../i18n/translate'

/** Why a server can't be saved as it is; null when it can. `taken`: the names of the others. */
export function findMcpProblem(draft: McpServerDraft, taken: readonly string[]): TranslationKey | null {
  const name = draft.name.trim()
  if (!name) return 'settings.mcp.page.problem.nameRequired'
  if (taken.includes(name)) return 'settings.mcp.page.problem.nameExists'
  if (draft.type === 'local' && !draft.command.some((word) => word.trim())) return 'settings.mcp.page.problem.commandRequired'
  if (draft.type === 'remote' && !/^(?:https?:\/\/|\{)\S+$/i.test(draft.url.trim())) return 'settings.mcp.page.problem.urlRequired'
  const { oauthCallbackPort: port, timeoutStartup, timeoutCatalog, timeoutExecution } = draft
  const areNumbers = [port, timeoutStartup, timeoutCatalog, timeoutExecution].every((text) => /^\s*\d*\s*$/.test(text))
  // A port left empty counts as 0 and passes; 65535 passes and 65536 doesn't. The times have no
  // upper limit.
  return areNumbers && Number(port) <= 65_535 ? null : 'settings.mcp.page.problem.number'
}
