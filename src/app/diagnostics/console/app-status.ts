/*
 * Gathers one snapshot of what the window knows, logs it and returns it. The asynchronous reads
 * run one after another through `orError`, so a failing one becomes an `{ error }` entry and the
 * others still come through. The stores are read after the last of these waits, together in one
 * synchronous step. Settings marked as secret are replaced before they enter the snapshot.
 */
import { settings } from '../../../contract/settings'
import { isRecord } from '../../../lib/is-record'
import { redactedValue } from '../../../lib/redact-secrets'
import { getRuntimeApis } from '../../../runtime/apis'
import { opencodeClient } from '../../../runtime/opencode/client'
import { isDesktopShell, isVSCodeWebView } from '../../../runtime/platform'
import { runtimeFetch } from '../../../runtime/request'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { listKnownSessions } from '../../../sessions/lists/session-queries'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { listRecentRejectedSends } from '../../../sessions/sending/rejected-sends'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { readRepository } from '../../../sessions/worktrees/read-repository'
import { listRecentSessionErrors } from '../../../sync/activity/session-errors'
import { diagnoseSessionDirectory } from './diagnose-session-directory'

/** Everything the window knows of its server, its folders and its sessions. What can't be read tells why. */
export async function getAppStatus() {
  // Taken before the waits and used only for the git check. `describeDirectories` reads the store
  // again afterwards, so the two can differ if the folder was switched in between.
  const directory = useDirectoryStore.getState().currentDirectory
  const pathInfo = await orError(() => opencodeClient.getLocation())
  const projectInfo = await orError(() => opencodeClient.getCurrentProject())
  const settingsInfo = await orError(readSettings)
  const health = await orError(readHealth)
  // Three answers are possible besides a repository: null when no folder is chosen, `isGitRepo:
  // false` when the folder has none, and `{ error }` when reading failed.
  const git = directory ? await orError(async () => ({ isGitRepo: (await readRepository(directory)).repository !== undefined })) : null
  const snapshot = {
    runtime: describeRuntime(),
    location: { href: location.href, origin: location.origin },
    directories: describeDirectories(pathInfo),
    ...describeLists(),
    git,
    localStorage: readStorage(),
    opencode: { pathInfo, projectInfo, health },
    morvalen: { settingsInfo },
    recentSendFailures: listRecentRejectedSends(),
    recentSessionErrors: listRecentSessionErrors(),
    currentSessionDirectoryResolution: useSessionUiStore.getState().currentSessionId ? diagnoseSessionDirectory() : null,
  }
  console.log('[DEBUG] App status snapshot:', snapshot)
  return snapshot
}

async function orError<Value>(read: () => Promise<Value>): Promise<Value | { error: string }> {
  try {
    // The `await` matters: with the bare promise returned, a rejection would pass by this `catch`
    // and end the whole snapshot.
    return await read()
  } catch (error) {
    return { error: error instanceof Error ? error.message : String(error) }
  }
}

function describeRuntime() {
  const apis = getRuntimeApis()
  return {
    platform: apis?.runtime.platform ?? null,
    isDesktop: isDesktopShell(),
    isVSCode: isVSCodeWebView(),
    hasRuntimeApis: apis !== null,
    desktopServerOrigin: null,
  }
}

function describeDirectories(pathInfo: unknown) {
  const { currentDirectory, homeDirectory, isHomeReady, hasPersistedDirectory, isSwitchingDirectory } = useDirectoryStore.getState()
  // After a failed read `pathInfo` is the `{ error }` record, which has neither field. The
  // directory that the client holds then takes their place.
  const opencodeDirectory = isRecord(pathInfo) ? (pathInfo.directory ?? pathInfo.worktree) : undefined
  return {
    currentDirectory,
    opencodeDirectory: opencodeDirectory ?? opencodeClient.getDirectory(),
    homeDirectory,
    isHomeReady,
    hasPersistedDirectory,
    isSwitchingDirectory,
  }
}

function describeLists() {
  const { projects, activeProjectId } = useProjectsStore.getState()
  const { currentSessionId, lastLoadedDirectory, worktreeMetadata, availableWorktreesByProject } = useSessionUiStore.getState()
  const directoryCounts: Record<string, number> = {}
  for (const { directory } of listKnownSessions()) {
    // Sessions without a directory share one entry: `/a`, `/a` and an empty one count as `{ '/a':
    // 2, '(none)': 1 }`.
    const name = directory.trim() || '(none)'
    directoryCounts[name] = (directoryCounts[name] ?? 0) + 1
  }
  // `(none)` is no folder, so it stays in the counts but is kept out of the unique directories and
  // their samples.
  const directories = Object.keys(directoryCounts).filter((name) => name !== '(none)')
  return {
    projects: { total: projects.length, activeProjectId, samples: projects.map(({ id, path, label }) => ({ id, path, label })) },
    sessions: {
      total: useGlobalSessions.getState().entityById.size,
      currentSessionId,
      lastLoadedDirectory,
      uniqueDirectories: directories.length,
      directorySamples: directories.slice(0, 5),
      directoryCounts,
    },
    worktrees: { available: [...availableWorktreesByProject.values()].flat().length, metadataEntries: worktreeMetadata.size },
  }
}

function readStorage() {
  try {
    // Merely touching `localStorage` can throw where the browser denies storage, so the access
    // itself has to be inside the `try`.
    return { available: true, lastDirectory: localStorage.getItem('lastDirectory'), homeDirectory: localStorage.getItem('homeDirectory') }
  } catch (error) {
    return { available: false, error: String(error) }
  }
}

/** What is printed here is soon pasted somewhere. */
async function readSettings() {
  const response = await runtimeFetch('/api/config/settings', { headers: { Accept: 'application/json' } })
  // A refused request leaves only its status, while a body that is no JSON or no record gives
  // null. Neither throws, so `orError` adds an `error` only when the request itself fails.
  if (!response.ok) return { status: response.status }
  const record: unknown = await response.json().catch(() => null)
  if (!isRecord(record)) return null
  // `Object.hasOwn` keeps a name such as `constructor` from finding something that `settings`
  // merely inherits.
  const isSecret = (name: string) => Object.hasOwn(settings, name) && settings[name as keyof typeof settings].secret
  return Object.fromEntries(Object.entries(record).map(([name, value]) => [name, isSecret(name) ? redactedValue : value]))
}

/**
 * Only these are copied from the parsed answer. One that is absent comes out as null, so the
 * snapshot has the same keys whatever the server sent.
 */
const healthFields = [
  'openCodePort',
  'openCodeRunning',
  'openCodeSecureConnection',
  'openCodeAuthSource',
  'isOpenCodeReady',
  'lastOpenCodeError',
] as const

async function readHealth() {
  const response = await runtimeFetch('/health', { headers: { Accept: 'application/json' } })
  const contentType = response.headers.get('content-type')
  // A body can be read only once, and `preview` needs it as raw text. The JSON is therefore parsed
  // from a new `Response` around that text.
  const body = await response.text()
  const parsed = contentType?.toLowerCase().includes('application/json') ? await new Response(body).json().catch(() => null) : null
  // A body that isn't declared as JSON or doesn't parse ends as null. It then shows as type
  // `html`, whatever it really is, and `preview` lets the reader see how it begins.
  const record = isRecord(parsed) ? parsed : null
  return {
    status: response.status,
    ok: response.ok,
    contentType,
    type: record ? 'json' : 'html',
    ...Object.fromEntries(healthFields.map((name) => [name, record?.[name] ?? null])),
    preview: body.slice(0, 120) || null,
  }
}
