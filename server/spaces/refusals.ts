import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { HttpFailure } from '../http/failure'

export const unknownSpace = () => new HttpFailure(404, 'There is no such isolated space.', { code: 'space_not_found' })
export const stoppedSpace = () => new HttpFailure(409, 'This isolated space is not running.', { code: 'space_not_running' })

/**
 * For whatever works on this machine: a call that is meant for an isolated space must never be carried out here, where nothing
 * holds it back.
 */
export function refuseSpaceFolder(directory: string): void {
  if (spaceIdOfDirectory(directory) !== null) throw new HttpFailure(409, 'This folder lies in an isolated space.', { code: 'space_folder' })
}
