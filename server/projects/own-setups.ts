/*
 * Opens the JSON file that holds the user's own set-up of each project, with one opener for each
 * Services object.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { personalConfigSchema } from '../../src/contract/project-setup'
import type { Services } from '../services'
import { JsonFile, openWhenAsked } from '../storage/json-file'

const ownSchema = personalConfigSchema.extend({ setupWorktreeWait: z.boolean(), trustedHash: z.string().nullable() })
/** What the user has set for one project. */
export type OwnSetup = z.output<typeof ownSchema>
type OwnSetups = JsonFile<Record<string, OwnSetup>>

const files = new WeakMap<Services, () => Promise<OwnSetups>>()

/** By the folder of the project. */
export function openOwnSetups(services: Services): Promise<OwnSetups> {
  const path = join(services.environment.dataDirectory, 'project-setup.json')
  // The opener is remembered, not the opened file, so a second call gets the same one even while
  // the first is still opening.
  const open = files.get(services) ?? openWhenAsked(() => JsonFile.open(path, {}, z.record(z.string(), ownSchema).parse))
  files.set(services, open)
  return open()
}
