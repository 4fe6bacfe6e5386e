import type { TranslationKey } from '../../../i18n/translate'
import { normalizePath, pathBaseName } from '../../../lib/paths'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import type { IconName } from '../../../ui/icons/icon'

export type Metadata = Readonly<Record<string, unknown>>

/** `file`: the file within that folder which is wanted. */
export type PermissionTarget = { value: string; isPath: boolean; file?: string }

export type PermissionSummary = {
  titleKey: TranslationKey
  targets: PermissionTarget[]
  /** The folder that a search is limited to. */
  scope?: string
  tool?: string
  /** The metadata says nothing that the summary does not. */
  metadataExplained: boolean
}

export const shellActions = ['shell', 'bash', 'shell_command']

export function actionOf({ action }: Pick<PermissionRequest, 'action'>): string {
  return action || 'unknown'
}

/** The first of these values that is a text or a number. */
export function metadataText(metadata: Metadata, ...keys: string[]): string | undefined {
  const value = keys.map((key) => metadata[key]).find((one) => typeof one === 'number' || (typeof one === 'string' && one !== ''))
  return value === undefined ? undefined : String(value)
}

export function summarizePermission(action: string, resources: readonly string[], metadata: Metadata): PermissionSummary {
  const values = resources.filter(Boolean)
  const paths = values.map((value) => ({ value, isPath: true }))
  const plain = values.map((value) => ({ value, isPath: false }))
  const explained = (titleKey: TranslationKey, targets: PermissionTarget[]) => ({ titleKey, targets, metadataExplained: true })
  const kind = action.toLowerCase()
  if (shellActions.includes(kind)) return explained('chat.permissionCard.summary.shell', [])
  switch (kind) {
    case 'external_directory':
      return explained(
        'chat.permissionCard.summary.externalDirectory',
        values.map((value) => folderTarget(value, metadata)),
      )
    case 'read':
      return explained('chat.permissionCard.summary.read', paths)
    case 'edit':
    case 'write':
    case 'patch':
      return explained('chat.permissionCard.summary.edit', paths)
    case 'glob':
    case 'grep': {
      const scope = metadataText(metadata, 'path')
      if (!scope || scope === '.') return explained(`chat.permissionCard.summary.${kind}`, plain)
      return { ...explained(`chat.permissionCard.summary.${kind}In`, plain), scope }
    }
    case 'webfetch':
      return explained('chat.permissionCard.summary.webfetch', [])
    case 'websearch':
    case 'skill':
      return explained(`chat.permissionCard.summary.${kind}`, plain)
    default:
      return {
        ...explained('chat.permissionCard.summary.tool', plain),
        tool: action,
        metadataExplained: Object.keys(metadata).length === 0,
      }
  }
}

/** "/etc/*" stands for the folder /etc. */
function folderOf(pattern: string): string {
  return normalizePath(pattern.replace(/([\\/])\*+$/, '$1'))
}

function folderTarget(resource: string, metadata: Metadata): PermissionTarget {
  const value = folderOf(resource)
  const path = normalizePath(metadataText(metadata, 'filepath'))
  const parent = metadataText(metadata, 'parentDir')
  const isWithin = path.startsWith(`${value}/`)
  if (!path || path === value || !(parent ? folderOf(parent) === value : isWithin)) return { value, isPath: true }
  return { value, isPath: true, file: isWithin ? path.slice(value.length + 1) : pathBaseName(path) }
}

export function offersAlwaysReply(save: readonly string[] | undefined): boolean {
  return Boolean(save?.length)
}

/** What "always" would allow. None: everything of this kind. */
export function alwaysAllowPatterns({ save = [] }: Pick<PermissionRequest, 'save'>): string[] {
  return save.includes('*') ? [] : [...new Set(save.filter(Boolean))]
}

/** As much as the button has room for. What is longer stands in the request. */
const longestAlwaysLabel = 28

export function fitsAlwaysButton(patterns: readonly string[]): boolean {
  return patterns.length <= 2 && patterns.join(', ').length <= longestAlwaysLabel
}

/** What "always" would allow and neither the button nor the request shows whole; "all" for everything of this kind. */
export function listUnseenAlways(permission: Pick<PermissionRequest, 'save' | 'resources' | 'metadata'>): string[] | 'all' {
  const { save, resources, metadata = {} } = permission
  const patterns = alwaysAllowPatterns(permission)
  if (offersAlwaysReply(save) && patterns.length === 0) return resources.includes('*') ? [] : 'all'
  // Of a folder the request may name only the file in it that is wanted.
  const isSeen = (pattern: string) => resources.includes(pattern) && !folderTarget(pattern, metadata).file
  return fitsAlwaysButton(patterns) ? [] : patterns.filter((pattern) => !isSeen(pattern))
}

export function permissionToolIcon(tool: string): IconName {
  const name = tool.toLowerCase()
  if (['edit', 'patch', 'str_replace', 'str_replace_based_edit_tool'].includes(name)) return 'pencil-ai'
  if (['write', 'create', 'file_write'].includes(name)) return 'file-edit'
  if ([...shellActions, 'cmd', 'terminal'].includes(name)) return 'terminal-box'
  if (['webfetch', 'fetch', 'curl', 'wget'].includes(name)) return 'global'
  if (/^linear(_|$)/.test(name)) return 'linear'
  return /^cl[oa]udflare(_|$)/.test(name) ? 'cloudflare' : 'tools'
}
