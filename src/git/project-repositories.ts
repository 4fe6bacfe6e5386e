/*
 * Gathers reads of project repositories into shared server calls. The first read for a server and
 * field opens a batch, and reads within the short delay join it. When the delay ends the batch
 * closes, its folders go out in chunks, and each caller picks its own folder from the shared
 * answer. A reader gets an error if its entry is missing or reports a failure.
 */
import { pause } from '../lib/pause'
import { mostProjectRepositories, projectRepositoriesSchema, type ProjectRepository, type ProjectRepositoryField } from '../contract/git'
import { callServer } from '../runtime/call-server'
import { getRuntimeKey } from '../runtime/endpoint'

// A sidebar asks the same of all its projects in one moment. Their questions travel together.

const batchDelay = 8

type Batch = { directories: Set<string>; answers: Promise<Map<string, ProjectRepository>> }

/** By server and field. */
const openBatches = new Map<string, Batch>()

export async function readProjectRepository(directory: string, field: ProjectRepositoryField): Promise<ProjectRepository> {
  const batch = joinBatch(field)
  // This must happen before the await: the set is copied once the delay is over. Being a set, it
  // asks only once for a folder that two callers want.
  batch.directories.add(directory)
  const entry = (await batch.answers).get(directory)
  if (!entry) throw new Error('Project repository read missing from batch response')
  if (entry.error) throw new Error(entry.error)
  if (entry.errors?.includes(field)) throw new Error(`Failed to read project ${field}`)
  return entry
}

function joinBatch(field: ProjectRepositoryField): Batch {
  const runtimeKey = getRuntimeKey()
  const key = `${runtimeKey}\n${field}`
  const open = openBatches.get(key)
  if (open) return open
  const directories = new Set<string>()
  // The batch leaves the map before its folders are copied, so a later read opens a new batch. If
  // the server changed during the delay, all who wait are rejected.
  const answers = pause(batchDelay).then(() => {
    openBatches.delete(key)
    if (runtimeKey !== getRuntimeKey()) throw new Error('Runtime changed before project repository batch was sent')
    return send(field, [...directories])
  })
  openBatches.set(key, { directories, answers })
  return { directories, answers }
}

async function send(field: ProjectRepositoryField, all: string[]): Promise<Map<string, ProjectRepository>> {
  const failure = 'Failed to read project repositories'
  const chunks: Promise<ProjectRepository[]>[] = []
  // With a limit of 2, five folders make calls of 2, 2 and 1. A failed call becomes one error
  // entry for each of its folders, so the other chunks still answer.
  for (let start = 0; start < all.length; start += mostProjectRepositories) {
    const directories = all.slice(start, start + mostProjectRepositories)
    const call = { method: 'POST', directory: directories[0], body: { field, directories }, failure }
    chunks.push(callServer('/api/git/project-repositories', projectRepositoriesSchema, call).then(
      ({ projects }) => projects,
      (error: unknown) => directories.map((directory) => ({ directory, error: (error instanceof Error && error.message) || failure })),
    ))
  }
  return new Map((await Promise.all(chunks)).flat().map((entry) => [entry.directory, entry]))
}
