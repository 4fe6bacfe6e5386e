import { dirname } from 'node:path'
import { fileRenameRequestSchema } from '../../src/contract/files'
import { requestDirectory } from '../http/directory'
import type { Room } from '../services'
import { findCheckout, nameFromFolder } from './checkout'

/**
 * A window names itself with every change that it has git make, or makes in a file. Then the others are told, also when it failed:
 * a part of it may have happened. This comes before the room that has isolated spaces answer for their own repositories.
 */
export const repositoryNewsRoom: Room = ({ http }, { notices }) => {
  for (const calls of ['/api/git/*', '/api/fs/*'])
    http.use(calls, async ({ req }, next) => {
      const by = req.query('changedBy')
      // A move may change two repositories, and the call names the folder of one.
      const move =
        by && req.path === '/api/fs/rename'
          ? fileRenameRequestSchema.safeParse(
              await req.raw
                .clone()
                .json()
                .catch(() => null),
            )
          : null
      await next()
      if (!by) return
      const folders = [requestDirectory(req.raw), move?.data && dirname(move.data.oldPath)].filter((folder) => typeof folder === 'string')
      for (const directory of new Set(await Promise.all(folders.map(findChanged))))
        notices.publish('morvalen:repository-changed', { directory, by })
    })
}

/** Several projects may be folders of one repository, and each shows the state of all of it. */
async function findChanged(folder: string): Promise<string> {
  // One in an isolated space is none of this machine.
  const checkout = await findCheckout(folder).catch(() => null)
  return checkout ? (await nameFromFolder(checkout, folder)).root : folder
}
