import {
  maxProjectIconBytes,
  projectIconAnswer,
  type ProjectIconAnswer,
  type ProjectIconType,
  projectIconTypes,
} from '../../contract/projects'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { readFileAsDataUrl } from '../attachments/data-url'
import { explainFailure } from '../describe-failure'
import { areProjectsOfEditor } from './projects-store'
import { synchronizeFromSettings } from './synchronize-projects'

// The image that stands for a project. It lies on the server, so that every window shows it.

type IconFailure = { ok: false; error: string }
export type IconChange = { ok: true } | IconFailure
/** `skipped`: the user's own icon was left alone. `reason`: why none was found. */
export type IconDiscovery = { ok: true; skipped: boolean; reason?: string } | IconFailure

const fail = (error: unknown): IconFailure => ({ ok: false, error: explainFailure(error) })
/** As the server would. */
const refuse = (code: string) => fail(new ServerCallError('This picture can’t be used.', 400, code))

export async function uploadProjectIcon(projectId: string, file: File): Promise<IconChange> {
  const type = recognizeIconType(file)
  if (!areProjectsOfEditor) {
    if (!type || file.size === 0) return refuse('icon-type')
    if (file.size > maxProjectIconBytes) return refuse('icon-size')
  }
  const answer = await changeIcon(projectId, 'PUT', '', async () => {
    return { dataUrl: await readFileAsDataUrl(file, type!) }
  })
  return answer.ok ? { ok: true } : answer
}

export async function removeProjectIcon(projectId: string): Promise<IconChange> {
  const answer = await changeIcon(projectId, 'DELETE', '')
  return answer.ok ? { ok: true } : answer
}

/** Lets the server look for an icon in the project. `force`: also in place of the user's own. */
export async function discoverProjectIcon(projectId: string, { force = false } = {}): Promise<IconDiscovery> {
  const answer = await changeIcon(projectId, 'POST', '/discover', async () => ({ force }))
  return answer.ok ? { ok: true, skipped: answer.skipped === true, reason: answer.reason } : answer
}

async function changeIcon(
  projectId: string,
  method: 'PUT' | 'DELETE' | 'POST',
  call: string,
  readBody?: () => Promise<object>,
): Promise<({ ok: true } & ProjectIconAnswer) | IconFailure> {
  if (areProjectsOfEditor) return fail(new Error('Custom icons are not supported in this runtime'))
  const runtime = captureRuntime()
  try {
    const body = await readBody?.()
    runtime.assertCurrent()
    const answer = await callServer(`/api/projects/${encodeURIComponent(projectId)}/icon${call}`, projectIconAnswer, { method, body })
    if (answer.settings && runtime.isCurrent()) synchronizeFromSettings(answer.settings, { adoptActiveProject: false })
    return { ok: true, ...answer }
  } catch (error) {
    return fail(error)
  }
}

const typesByEnding: Record<string, ProjectIconType> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  svg: 'image/svg+xml',
}

/** Some systems tell no type, or another word for it. */
function recognizeIconType({ name, type }: File): ProjectIconType | undefined {
  return projectIconTypes.find((known) => known === type) ?? typesByEnding[name.split('.').at(-1)!.toLowerCase()]
}
