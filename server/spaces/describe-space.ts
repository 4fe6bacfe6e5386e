import { existsSync } from 'node:fs'
import type { SpaceEntry } from '../../src/contract/spaces'
import { normalizePath } from '../../src/lib/paths'
import { readProjects } from '../projects/known-projects'
import type { SettingsFile } from '../services'
import type { SpaceRecord } from './space-book'

type Present = { isGateLost: boolean; missingKeys: readonly string[] }

export const placeId = 'docker'

/** A space as the windows see it. */
export function describeSpace(space: SpaceRecord, settings: SettingsFile, { isGateLost, missingKeys }: Present): SpaceEntry {
  const { id, name, state, step, failure, directory, network, wanted, projectDirectory, isApplicable } = space
  const isRegistered = readProjects(settings).some(({ path }) => normalizePath(path) === normalizePath(projectDirectory))
  const setup = space.setup && { ...space.setup, exitCode: undefined, startedAt: undefined, finishedAt: undefined }
  return {
    id, name, state, step, failure, directory, network, placeId,
    wantedDomains: wanted,
    damage: isGateLost ? 'gatekeeper_gone' : null,
    projectDirectory: isRegistered ? projectDirectory : null,
    projectFolder: { path: projectDirectory, found: existsSync(projectDirectory) },
    machine: null,
    grants: space.grants.map(({ variable: _variable, ...grant }) => grant),
    needsAccess: [...missingKeys],
    accessFailures: [],
    access: 'known',
    setup,
    applicable: isApplicable,
  }
}
