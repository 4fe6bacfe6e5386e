import { findInWorkspace } from '../files/access'
import type { Services } from '../services'

/** Windows ask about a project as soon as it is added. Its settings may come a moment later. */
const settingsDelay = 2_000

/**
 * Where git may look for a request. Windows name any folder, as when one is chosen. Not every browser says whose page asks,
 * and a foreign one must not send git through the disk: without that word only the workspace counts.
 */
export async function findReadableFolder(
  { workspace, settings }: Pick<Services, 'workspace' | 'settings'>,
  request: Request,
  path: string,
): Promise<string> {
  // Pages that are not allowed here were turned away by the same word.
  if (request.headers.has('sec-fetch-site')) return path
  if (!(await workspace.contains(path))) {
    await new Promise<void>((resolve) => {
      const finish = () => {
        clearTimeout(timer)
        forget()
        resolve()
      }
      const timer = setTimeout(finish, settingsDelay)
      const forget = settings.onChange((keys) => keys.has('projects') && finish())
    })
  }
  return findInWorkspace(workspace, path)
}
