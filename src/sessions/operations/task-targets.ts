import { taskListSchema, type TaskState } from '../../contract/scheduled-tasks'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { chatsProjectId } from '../directories/chat-directories'
import { useProjectsStore } from '../projects/projects-store'

/** The sessions that scheduled tasks write to: however old, they are still needed. Rejects when the tasks can't be read. */
export async function readTaskTargets(): Promise<ReadonlySet<string>> {
  const projectIds = [...useProjectsStore.getState().projects.map(({ id }) => id), chatsProjectId]
  const lists = await Promise.all(
    projectIds.map(async (id) => {
      const call = callServer(`/api/projects/${encodeURIComponent(id)}/scheduled-tasks`, taskListSchema)
      return call.then(
        ({ tasks }) => tasks,
        (error: unknown) => {
          // Another window has closed the project.
          if (error instanceof ServerCallError && error.status === 404) return []
          throw error
        },
      )
    }),
  )
  // One that had a single date, and has run, is done.
  const isAhead = ({ lastStatus }: TaskState) => ['idle', 'queued', 'running'].includes(lastStatus)
  const tasks = lists.flat().filter(({ enabled, schedule, state }) => enabled || schedule.kind !== 'once' || isAhead(state))
  return new Set(tasks.map(({ targetSessionId }) => targetSessionId))
}
