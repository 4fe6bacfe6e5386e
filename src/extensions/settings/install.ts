/*
 * Sends requests to the server's guest routes: installing from typed text or an uploaded file,
 * changing one guest, and asking for an update check. Installing turns a failure into a result
 * with an explained error, while the other two calls let a rejection reach their caller. Typed
 * text is sorted into url or path before it is posted.
 */
import { z } from 'zod'
import { guest, type Guest, installFailure, type InstallFailure, type InstallRequest, updateList } from '../../contract/extensions'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { runtimeFetch } from '../../runtime/request'
import { explainFailure } from '../../sessions/describe-failure'

export type InstallSource = { kind: 'input'; input: string } | { kind: 'file'; file: File }
export type InstallResult = { ok: true; guest: Guest; replaced: boolean } | ({ ok: false } & Partial<InstallFailure> & { error: string })

/**
 * The short form host:path, as in host.tld:team/tool. The dot required before the colon keeps a
 * Windows path like C:\tool from matching.
 */
const shortGitAddress = /^([a-z0-9_][\w.-]*@)?[a-z0-9][a-z0-9.-]*\.[a-z0-9.-]*:\S+$/i

/** A folder or archive on the server's machine, or a repository. Null: it is neither. */
export function readInstallSource(typed: string): Omit<InstallRequest, 'replace'> | null {
  const text = typed.trim()
  if (/^(https|ssh):\/\//i.test(text) || shortGitAddress.test(text)) return { url: text }
  // Takes /srv/tool, C:\tool, C:/tool and \\host\share; a relative path such as ./tool gives null.
  return /^(\/|[a-z]:[\\/]|\\\\)/i.test(text) ? { path: text } : null
}

/** Never rejects. */
export async function installExtension(source: InstallSource, replace: boolean): Promise<InstallResult> {
  try {
    const response =
      source.kind === 'file'
        ? await runtimeFetch('/api/guests/upload', { method: 'POST', query: { replace: replace ? 'true' : undefined }, body: source.file })
        : await runtimeFetch('/api/guests', {
            method: 'POST',
            headers: { 'content-type': 'application/json' },
            body: JSON.stringify({ ...readInstallSource(source.input), replace }),
          })
    // A body that is not JSON becomes null, so the HTTP status can still be explained below.
    const answer: unknown = await response.json().catch(() => null)
    const installed = response.ok ? guest.safeParse(answer).data : undefined
    // Status 200 is read as a replacement; another success status, such as 201, gives replaced:
    // false.
    if (installed) return { ok: true, guest: installed, replaced: response.status === 200 }
    const refusal = installFailure.safeParse(answer).data
    const failure = new ServerCallError(refusal?.error ?? '', response.status, refusal?.reason ?? refusal?.code, answer)
    // The explained text stands after the spread, so it wins over the server's raw error.
    return { ok: false, ...refusal, error: explainFailure(failure) }
  } catch (error) {
    return { ok: false, error: explainFailure(error) }
  }
}

type Change = { method: 'PUT' | 'DELETE' | 'POST'; part?: string; body?: object }

/** Rejects with the server's words. */
export function changeExtension(id: string, { part = '', ...change }: Change): Promise<unknown> {
  // The part is joined as it is, so it has to bring its own leading slash.
  return callServer(`/api/guests/${encodeURIComponent(id)}${part}`, z.unknown(), change)
}

export async function checkForUpdates(): Promise<void> {
  await callServer('/api/guests/updates/check', updateList, { method: 'POST', body: { force: false } })
}
