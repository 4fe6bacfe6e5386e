import type { SettingsRecord } from '../../contract/settings'
import { runtimeFetch } from '../request'
import { settingsClientKind } from '../surface'
import { sanitizeSettingsRecord } from './setting-bindings'

// The record's way to the server and back.

/** What the server answered, as it stands there and as the application understands it. */
export type ServerSettings = { stored: Record<string, unknown>; record: SettingsRecord }

/** Browsers refuse larger bodies for requests that may outlive the page. */
const longestKeepaliveBody = 64 * 1024

function requestSettings(): Promise<Response> {
  return runtimeFetch('/api/config/settings', {
    query: { surface: settingsClientKind() },
    headers: { Accept: 'application/json' },
  })
}

function sendSettings(changes: SettingsRecord, { outlivesPage }: { outlivesPage: boolean }): Promise<Response> {
  const body = JSON.stringify(changes)
  return runtimeFetch('/api/config/settings', {
    method: 'PUT',
    query: { surface: settingsClientKind() },
    headers: { 'Content-Type': 'application/json', Accept: 'application/json' },
    body,
    keepalive: outlivesPage && new TextEncoder().encode(body).length <= longestKeepaliveBody,
  })
}

/** Null: there is no record to be had, or the window has left its server meanwhile. */
export async function readServerSettings(isCurrent: () => boolean): Promise<ServerSettings | null> {
  try {
    const response = await requestSettings()
    return response.ok ? understand(await readJson(response)) : null
  } catch (error) {
    if (isCurrent()) console.warn('Failed to load shared settings from server:', error)
    return null
  }
}

/**
 * Answers the record after the change. "refused": the server doesn't take one of these values. Null: the save failed otherwise, or
 * the window has left its server meanwhile.
 */
export async function writeServerSettings(
  changes: SettingsRecord,
  options: { outlivesPage: boolean; isCurrent: () => boolean },
): Promise<ServerSettings | 'refused' | null> {
  const { outlivesPage, isCurrent } = options
  // What one server has refused together is sent once more by itself, and must not go to the next one.
  if (!isCurrent()) return null
  try {
    const response = await sendSettings(changes, { outlivesPage })
    if (response.ok) return understand(await readJson(response))
    if (isCurrent()) console.warn('Failed to update shared settings via API:', response.status, response.statusText)
    if (response.status === 400) return 'refused'
  } catch (error) {
    if (isCurrent()) console.warn('Failed to update shared settings via API:', error)
  }
  return null
}

function understand(stored: unknown): ServerSettings | null {
  const record = sanitizeSettingsRecord(stored)
  return record && { stored: stored as Record<string, unknown>, record }
}

function readJson(response: Response): Promise<unknown> {
  return response.json().catch(() => null)
}
