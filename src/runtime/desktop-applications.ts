/*
 * Asks the desktop shell which of some named applications are installed, and turns its untyped
 * answer into a checked result. Failures don't throw: they give an empty list with `success`
 * false.
 */
import { isRecord } from '../lib/is-record'
import { invokeDesktopCommand, isDesktopLocalRuntime } from './desktop-bridge'

export type InstalledApps = {
  apps: { name: string; iconDataUrl: string | null }[]
  success: boolean
  hasCache: boolean
  isCacheStale: boolean
}

/**
 * This very object is returned on failure, and its list is shared by the copies made below, so
 * callers must not change either.
 */
const noApps: InstalledApps = { apps: [], success: false, hasCache: false, isCacheStale: false }

/** Which of the named applications are installed. */
export async function getDesktopInstalledApps(names: string[], force = false): Promise<InstalledApps> {
  if (!isDesktopLocalRuntime()) return noApps
  const apps = names.filter((name) => typeof name === 'string')
  // Nothing was asked for, so an empty list is a true answer and the shell is spared the call.
  if (apps.length === 0) return { ...noApps, success: true }
  try {
    const answer = await invokeDesktopCommand('desktop_get_installed_apps', force ? { apps, force } : { apps })
    if (!isRecord(answer)) return noApps
    // A shell that can't look applications up has still answered: the list is empty, but it isn't
    // a failure.
    if (answer.supported === false) return { ...noApps, success: true }
    if (!Array.isArray(answer.apps)) return noApps
    return {
      apps: answer.apps
        .filter(isRecord)
        .map(readInstalledApp)
        .filter(({ name }) => name !== ''),
      success: true,
      hasCache: answer.hasCache === true,
      isCacheStale: answer.isCacheStale === true,
    }
  } catch (error) {
    console.warn('Failed to fetch installed apps', error)
    return noApps
  }
}

/**
 * A missing name becomes an empty text, by which the caller drops the entry; a bad icon costs only
 * the icon.
 */
function readInstalledApp({ name, iconDataUrl }: Record<string, unknown>) {
  return { name: typeof name === 'string' ? name : '', iconDataUrl: typeof iconDataUrl === 'string' ? iconDataUrl : null }
}
