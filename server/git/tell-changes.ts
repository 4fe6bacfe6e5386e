import { requestDirectory } from '../http/directory'
import type { Room } from '../services'

/**
 * A window names itself with every change that it has git make, or makes in a file. Then the others are told, also when it failed:
 * a part of it may have happened. This comes before the room that has isolated spaces answer for their own repositories.
 */
export const repositoryNewsRoom: Room = ({ http }, { notices }) => {
  for (const calls of ['/api/git/*', '/api/fs/*'])
    http.use(calls, async ({ req }, next) => {
      await next()
      const [by, directory] = [req.query('changedBy'), requestDirectory(req.raw)]
      if (by && directory) notices.publish('morvalen:repository-changed', { directory, by })
    })
}
