import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { HttpFailure } from '../http/failure'
import { SpaceError } from './space-error'

export const unknownSpace = () => new SpaceError('space_not_found', 'There is no such isolated space.')
export const deletedSpace = () =>
  new SpaceError('space_not_found', 'The isolated space of this chat was deleted, so the chat can only be read.')
export const spacesOff = () => new SpaceError('spaces_off', 'Isolated spaces are switched off.')
export const stoppedSpace = () => new SpaceError('space_not_running', 'This isolated space is not running.')

/** The variable that tells a program of this server that it runs in a space. */
export const insideMark = 'MORVALEN_INSIDE_SPACE'

/**
 * For whatever works on this machine: a call that is meant for an isolated space must never be carried out here, where nothing
 * holds it back.
 */
export function refuseSpaceFolder(directory: string): void {
  // A space's own files are answered for by a program that runs there.
  if (process.env[insideMark] !== undefined || spaceIdOfDirectory(directory) === null) return
  throw new HttpFailure(409, 'This folder lies in an isolated space.', { code: 'space_folder' })
}
