import type { ScheduledTask } from '../../../src/contract/scheduled-tasks'
import { serverTexts } from '../../../src/contract/server-texts'
import { HttpFailure } from '../../http/failure'
import type { ProjectPlace } from '../../projects/project-of-folder'
import type { Services } from '../../services'
import { type LoopFile, readLoopText } from './loop-files'
import { type StoredTask, type TaskStore, withNextRun } from './task-store'

type Needs = Pick<Services, 'openCode' | 'settings'>

export async function findApproval(
  services: Needs,
  { approvedHash }: StoredTask,
  project: ProjectPlace,
  file: LoopFile,
): Promise<ScheduledTask['loopApproval']> {
  if (!approvedHash) return 'never'
  // Without OpenCode nobody can say what the commands are that it names, and nothing runs.
  const text = await readLoopText(services, project, file).catch(() => null)
  return text && text.hash !== approvedHash ? 'outdated' : undefined
}

/** Rejects, and switches the task off, unless the user has allowed exactly what the agent would be told now. */
export async function requireApproval(
  services: Needs,
  store: TaskStore,
  task: StoredTask,
  project: ProjectPlace,
  file: LoopFile,
): Promise<void> {
  const { hash, isWhole } = await readLoopText(services, project, file)
  const held = store.find(task.projectId, task.id)
  if (held?.approvedHash === hash) {
    // A command whose text only OpenCode knows may say something else the next time.
    if (!isWhole) await store.change(task, (stored) => ({ ...stored, approvedHash: undefined }))
    return
  }
  await store.change(task, (stored) => ({ ...withNextRun(stored, undefined), enabled: false }))
  const reason = held?.approvedHash ? 'fileChanged' : isWhole ? 'fileNotAllowed' : 'commandUnknown'
  throw new HttpFailure(409, serverTexts[`server.task.${reason}`], { code: 'LOOP_NOT_APPROVED' })
}
