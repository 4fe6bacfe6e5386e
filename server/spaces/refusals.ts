import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { HttpFailure } from '../http/failure'
import { SpaceError } from './space-error'

export const unknownSpace = () => new SpaceError('space_not_found', 'There is no such isolated space.')
export const stoppedSpace = () => new SpaceError('space_not_running', 'This isolated space is not running.')

/**
 * For whatever works on this machine: a call that is meant for an isolated space must never be carried out here, where nothing
 * holds it back.
 */
export function refuseSpaceFolder(directory: string): void {
  if (spaceIdOfDirectory(directory) !== null) throw new HttpFailure(409, 'This folder lies in an isolated space.', { code: 'space_folder' })
}
