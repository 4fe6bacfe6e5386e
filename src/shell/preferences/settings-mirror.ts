import { longestAppName, type SettingsRecord } from '../../contract/settings'
import { parseJson } from '../../lib/parse-json'
import { getRuntimeKey } from '../../runtime/endpoint'
import { readHostText, writeHostGlobal } from '../../runtime/host-globals'
import { mirroredSettingKeys } from '../../runtime/settings/setting-bindings'
import { getLocalStorage } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { announceFileListingSwitches } from '../file-listing-switches'
import { saveMobileKeyboardMode } from './mobile-keyboard-mode'

// Copies of the settings in this browser: a whole one for each of the last servers, and single values that parts of the
// application read directly, some of them before any server has answered.

export function persistToLocalStorage(record: SettingsRecord): void {
  mirrorSettingsForRuntime(record, getRuntimeKey())
  writeSingleKeys(record)
}

// ---- the copy by server

const mirrorPrefix = 'morvalen.settingsMirror.v2:'
const mirrorIndexKey = 'morvalen.settingsMirror.v2.index'
const mostMirrors = 5

function getRuntimeSettingsMirrorStorageKey(runtimeKey: string): string {
  return mirrorPrefix + encodeURIComponent(runtimeKey)
}

function mirrorSettingsForRuntime(record: SettingsRecord, runtimeKey: string): void {
  const storage = getLocalStorage()
  const mirrored = mirroredSettingKeys.filter((key) => record[key] !== undefined).map((key) => [key, record[key]])
  storage.setItem(getRuntimeSettingsMirrorStorageKey(runtimeKey), JSON.stringify(Object.fromEntries(mirrored)))

  const index = readMirrorIndex()
  const kept = [runtimeKey, ...index.filter((key) => key !== runtimeKey)].slice(0, mostMirrors)
  for (const key of index) if (!kept.includes(key)) storage.removeItem(getRuntimeSettingsMirrorStorageKey(key))
  storage.setItem(mirrorIndexKey, JSON.stringify(kept))
}

function readMirrorIndex(): string[] {
  const index = parseJson(getLocalStorage().getItem(mirrorIndexKey) ?? '')
  return Array.isArray(index) ? index.filter((key) => typeof key === 'string') : []
}

// ---- single values

/** The text to store by storage key; without one the key is removed. Only the speech fields keep an empty text. */
function singleValues(record: SettingsRecord): Record<string, string | undefined> {
  const projects = record.projects ?? []
  const collapsed = projects.filter((project) => project.sidebarCollapsed === true && project.id).map((project) => project.id)
  return {
    lastDirectory: record.lastDirectory || undefined,
    homeDirectory: record.homeDirectory || undefined,
    projects: listText(projects),
    activeProjectId: record.activeProjectId || undefined,
    'mv.sessions.projectCollapse': listText(collapsed),
    gitmojiEnabled: record.gitmojiEnabled?.toString(),
    directoryTreeShowHidden: record.directoryShowHidden?.toString(),
    filesViewShowGitignored: record.filesViewShowGitignored?.toString(),
    openInAppId: record.openInAppId || undefined,
    'morvalen.pwaName': record.pwaAppName?.trim().replace(/\s+/g, ' ').slice(0, longestAppName) || undefined,
    dictationEnabled: record.dictationEnabled?.toString(),
    sttProvider: record.sttProvider,
    sttServerUrl: record.sttServerUrl,
    sttModel: record.sttModel,
    sttLocalModel: record.sttLocalModel,
    sttLanguage: record.sttLanguage,
  }
}

function listText(list: readonly unknown[]): string | undefined {
  return list.length > 0 ? JSON.stringify(list) : undefined
}

function writeSingleKeys(record: SettingsRecord): void {
  const storage = getLocalStorage()
  for (const [key, value] of Object.entries(singleValues(record))) {
    if (value === undefined) storage.removeItem(key)
    else storage.setItem(key, value)
  }
  saveMobileKeyboardMode(record.mobileKeyboardMode)
  if (record.homeDirectory) applyPersistedHomeDirectoryToWindow(record.homeDirectory)
  announceFileListingSwitches()
}

let givenHome: string | undefined

/** A host that knows the home folder has named it already. */
function applyPersistedHomeDirectoryToWindow(homeDirectory: string): void {
  if (typeof window === 'undefined' || readHostText('__MORVALEN_HOME__')) return
  givenHome = homeDirectory
  writeHostGlobal('__MORVALEN_HOME__', homeDirectory)
}

// The next server would take it for its own, and keep it.
registerRuntimeReset('first', ({ runtimeKey, previousRuntimeKey }) => {
  if (givenHome === undefined || runtimeKey === previousRuntimeKey) return
  givenHome = undefined
  writeHostGlobal('__MORVALEN_HOME__', undefined)
})
