/*
 * Tells whether a configuration file that applies to a request can't be read or has permission
 * rules of a wrong form. Each document and each agent's Markdown file is read by itself, and a
 * failure that can be described as an HttpFailure becomes a fault with scope, path and reason. The
 * route answers with the first fault and remembers it by folder, so that a later request which
 * finds none knows that one was mended and makes the change take effect.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { type ConfigFault, type ConfigFaultAnswer, permissionRule } from '../../src/contract/config'
import { describeFileError, fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { HttpFailure } from '../http/failure'
import type { Room } from '../services'
import { agentKind, findDefinitions, listFiles } from './definitions/definitions'
import { DamagedFile } from './editing/damaged-file'
import { recordAt, type Values } from './editing/differences'
import { readDocuments } from './editing/documents'
import { type ConfigPlace, readTarget } from './places'
import { takeEffect } from './take-effect'

// OpenCode passes over what it can't read, without a word. What the user has forbidden there is allowed then.

export const faultsRoom: Room = ({ http }, services) => {
  /** By folder. */
  const known = new Map<string | null, ConfigFault>()

  http.get(
    '/api/config/fault',
    fileCall(async (context) => {
      const { directory, places } = await readTarget(context.req.raw, services.workspace)
      // The order of the places is kept, and within a place documents come before agent files: of
      // several faults the same one is told until it is mended.
      const [fault = null] = (await Promise.all(places.map(findFaults))).flat()
      const mended = known.get(directory)
      // Forgotten before the wait below, so that a second request meanwhile does not announce the
      // same mending. A fault that follows another only replaces it here.
      known.delete(directory)
      if (fault) known.set(directory, fault)
      else if (mended) {
        // OpenCode may hold the file still as it was.
        await takeEffect(services, { event: 'config.updated', directory: mended.scope === 'project' ? directory : null, path: mended.path })
      }
      return answerJson({ fault } satisfies ConfigFaultAnswer)
    }),
  )
}

async function findFaults(place: ConfigPlace): Promise<ConfigFault[]> {
  const agentFiles = (await listFiles(join(place.folder, agentKind.folder))).filter((path) => path.endsWith('.md'))
  const found = await Promise.all([
    ...place.documents.map((path) =>
      findFault(place, path, async () => {
        // One document at a time: a damaged one gets a fault under its own path, and the others
        // are still checked.
        const documents = await readDocuments([{ ...place, documents: [path] }])
        return documents.flatMap(({ config }) => {
          const agents = recordAt(config, agentKind.folder)
          return [config, ...Object.keys(agents).map((name) => recordAt(agents, name))]
        })
      }),
    ),
    ...agentFiles.map((file) =>
      findFault(place, join(place.folder, agentKind.folder, file), async () => {
        const definitions = await findDefinitions(agentKind, [{ ...place, documents: [] }], file.slice(0, -'.md'.length))
        return definitions.map(({ fields }) => fields)
      }),
    ),
  ])
  return found.flat()
}

/**
 * Missing or null permissions are in order.
 */
const rules = z.array(permissionRule).nullish()

/** `read`: everything in the file that may have rules. One that is wrong spoils them all. */
async function findFault({ scope }: ConfigPlace, path: string, read: () => Promise<Values[]>): Promise<ConfigFault[]> {
  try {
    const isWrong = (await read()).some((fields) => !rules.safeParse(fields.permissions).success)
    return isWrong ? [{ scope, path, reason: 'The rules in "permissions" have a wrong form', code: 'fault-in-permissions' }] : []
  } catch (thrown) {
    const error = describeFileError(thrown)
    // Any other error is no fault of the file and fails the whole request.
    if (!(error instanceof HttpFailure)) throw error
    if (!(error instanceof DamagedFile)) return [{ scope, path, reason: error.message }]
    return [{ scope, path, reason: error.reason, code: error.line ? 'fault-in-line' : 'fault-in-form', line: error.line }]
  }
}
