/*
 * Keeps one map from project id to session id in browser storage, read afresh at each call, so no
 * copy in memory can go stale.
 */
import { z } from 'zod'
import { readJson, writeText } from '../../runtime/browser-storage'

// By project, the session that was last open in it.

const storageKey = 'mv.sessions.activeSessionByProject'

/**
 * One value that is not a string makes the whole map count as empty.
 */
const readAll = () => z.record(z.string(), z.string()).catch({}).parse(readJson(storageKey))

export function readRememberedSession(projectId: string): string | undefined {
  return readAll()[projectId]
}

export function rememberSession(projectId: string, sessionId: string): void {
  writeText(storageKey, JSON.stringify({ ...readAll(), [projectId]: sessionId }))
}
