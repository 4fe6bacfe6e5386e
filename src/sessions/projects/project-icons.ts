import {
  maxProjectIconBytes, projectIconAnswer, type ProjectIconAnswer, type ProjectIconType, projectIconTypes,
} from '../../contract/projects'
import { isRecord } from '../../lib/is-record'
import { runtimeFetch } from '../../runtime/request'
import { captureRuntime } from '../../runtime/runtime-guard'
import { readFileAsDataUrl } from '../attachments/data-url'
import { areProjectsOfEditor } from './projects-store'
import { synchronizeFromSettings } from './synchronize-projects'

// The image that stands for a project. It lies on the server, so that every window shows it.

type IconFailure = { ok: false; error: string }
export type IconChange = { ok: true } | IconFailure
/** `skipped`: the user's own icon was left alone. `reason`: why none was found. */
export type IconDiscovery = { ok: true; skipped: boolean; reason?: string } | IconFailure

const fail = (error: string): IconFailure => ({ ok: false, error })

export async function uploadProjectIcon(projectId: string, file: File): Promise<IconChange> {
  const type = recognizeIconType(file)
  if (!areProjectsOfEditor) {
    if (!type) return fail('Only PNG, JPEG, and SVG are supported')
    if (!(file.size > 0)) return fail('Icon file is empty')
    if (file.size > maxProjectIconBytes) return fail('Icon exceeds size limit (5 MB)')
  }
  const answer = await changeIcon(projectId, 'PUT', '', 'Failed to upload project icon', async () => {
    return { dataUrl: await readFileAsDataUrl(file, type!) }
  })
  return answer.ok ? { ok: true } : answer
}

export async function removeProjectIcon(projectId: string): Promise<IconChange> {
  const answer = await changeIcon(projectId, 'DELETE', '', 'Failed to remove project icon')
  return answer.ok ? { ok: true } : answer
}

/** Lets the server look for an icon in the project. `force`: also in place of the user's own. */
export async function discoverProjectIcon(projectId: string, { force = false } = {}): Promise<IconDiscovery> {
  const answer = await changeIcon(projectId, 'POST', '/discover', 'Failed to discover project icon', async () => ({ force }))
  return answer.ok ? { ok: true, skipped: answer.skipped === true, reason: answer.reason } : answer
}

async function changeIcon(
  projectId: string,
  method: 'PUT' | 'DELETE' | 'POST',
  call: string,
  failure: string,
  readBody?: () => Promise<object>,
): Promise<({ ok: true } & ProjectIconAnswer) | IconFailure> {
  if (areProjectsOfEditor) return fail('Custom icons are not supported in this runtime')
  const runtime = captureRuntime()
  try {
    const body = readBody && JSON.stringify(await readBody())
    runtime.assertCurrent()
    const response = await runtimeFetch(`/api/projects/${encodeURIComponent(projectId)}/icon${call}`, {
      method,
      headers: { Accept: 'application/json', ...(body === undefined ? {} : { 'Content-Type': 'application/json' }) },
      body,
    })
    const answer: unknown = await response.json().catch(() => null)
    if (!response.ok) return fail(isRecord(answer) && typeof answer.error === 'string' && answer.error ? answer.error : failure)
    const { data = {} } = projectIconAnswer.safeParse(answer)
    if (data.settings && runtime.isCurrent()) synchronizeFromSettings(data.settings, { adoptActiveProject: false })
    return { ok: true, ...data }
  } catch (error) {
    return fail((error instanceof Error && error.message) || failure)
  }
}

const typesByEnding: Record<string, ProjectIconType> = {
  png: 'image/png', jpg: 'image/jpeg', jpeg: 'image/jpeg', svg: 'image/svg+xml',
}

/** Some systems tell no type, or another word for it. */
function recognizeIconType({ name, type }: File): ProjectIconType | undefined {
  return projectIconTypes.find((known) => known === type) ?? typesByEnding[name.split('.').at(-1)!.toLowerCase()]
}
