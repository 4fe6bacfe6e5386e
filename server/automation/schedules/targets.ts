/*
 * Narrows a list of session ids down to those that can be read, are not of the kinds 'btw' or
 * 'review', have no parent, are not archived and lie in a folder of the given project. Each id
 * yields an array of one or none, so flattening drops the misses and keeps the order of the input.
 */
import type { SessionInfo } from '@opencode/client'
import type { MorvalenMetadata } from '../../../src/contract/sessions'
import { fewAtATime } from '../../../src/lib/in-turn'
import { readOpenCodeData, sessionPath } from '../../opencode/ask-opencode'
import { findProjectOfFolder } from '../../projects/project-of-folder'
import type { Services } from '../../services'

const inFew = fewAtATime(20)

/** The sessions that a task of this project can write to: the user's own ones that they still use. */
export async function findEligibleTargets(
  services: Services,
  projectId: string,
  sessionIds: readonly string[],
): Promise<{ sessionId: string }[]> {
  const { openCode, sessions } = services
  // Holds promises instead of results, so that sessions of one folder checked at the same time
  // share a single lookup.
  const projects = new Map<string, Promise<string | undefined>>()
  const projectOf = (directory: string) => {
    const known = projects.get(directory) ?? findProjectOfFolder(services, directory).then((project) => project?.id)
    projects.set(directory, known)
    return known
  }
  const found = await Promise.all(
    sessionIds.map((sessionId) =>
      inFew(async () => {
        const { morvalen: own } = sessions.metadata(sessionId) as { morvalen?: MorvalenMetadata }
        if (own?.kind === 'btw' || own?.kind === 'review') return []
        const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null).catch(() => null)
        if (!session || session.parentID || sessions.isArchived(session)) return []
        return (await projectOf(session.location.directory)) === projectId ? [{ sessionId }] : []
      }),
    ),
  )
  return found.flat()
}
