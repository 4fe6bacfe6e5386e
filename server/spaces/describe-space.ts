/*
 * Joins the stored record of a space with what is known at the moment, and gives the entry that
 * windows get. A space on a machine that was dropped from the settings is shown as unreachable,
 * whatever its record says, and grants lose their `variable` on the way.
 */
import { existsSync } from 'node:fs'
import type { SpaceEntry } from '../../src/contract/spaces'
import { normalizePath } from '../../src/lib/paths'
import { placeIdOf } from './places/places'
import type { SpaceBook, SpaceRecord } from './space-book'

type Present = {
  projects: readonly { path: string }[]
  machine: string | null
  isGateLost: boolean
  missingKeys: readonly string[]
  accessFailures: SpaceEntry['accessFailures']
}

/** The space's container is on a machine that the settings don't name any more. */
export const isStranded = ({ machine }: Pick<SpaceRecord, 'machine'>, settings: Pick<SpaceBook['settings'], 'machine'>) => {
  // Null stands for no named machine and is never stranded. With `a` in the record, both `b` and
  // null in the settings make it so.
  return machine !== null && machine !== settings.machine
}

/** A space as the windows see it. */
export function describeSpace(
  space: SpaceRecord,
  { projects, machine: namedMachine, isGateLost, missingKeys, accessFailures }: Present,
): SpaceEntry {
  const { id, name, step, directory, machine, network, wanted, projectDirectory, isApplicable, interruption } = space
  // Takes precedence over the recorded state and failure below.
  const isLeft = isStranded(space, { machine: namedMachine })
  // Both paths are normalized, so that two spellings of one folder still match.
  const isRegistered = projects.some(({ path }) => normalizePath(path) === normalizePath(projectDirectory))
  // A missing setup stays as it is. Fields set to undefined vanish when the entry becomes JSON.
  const setup = space.setup && { ...space.setup, exitCode: undefined, startedAt: undefined, finishedAt: undefined }
  return {
    id,
    name,
    step,
    directory,
    machine,
    network,
    state: isLeft ? 'unreachable' : space.state,
    failure: isLeft ? { code: 'place_not_found', message: `${machine} was removed from the settings.` } : space.failure,
    placeId: placeIdOf(machine),
    wantedDomains: wanted,
    damage: isGateLost ? 'gatekeeper_gone' : null,
    projectDirectory: isRegistered ? projectDirectory : null,
    projectFolder: { path: projectDirectory, found: existsSync(projectDirectory) },
    grants: space.grants.map(({ variable: _variable, ...grant }) => grant),
    needsAccess: [...missingKeys],
    accessFailures,
    access: 'known',
    setup,
    applicable: isApplicable,
    interruption,
  }
}
