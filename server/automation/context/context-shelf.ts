import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { z } from 'zod'
import { projectContextSchema } from '../../../src/contract/project-context'
import type { ProjectPlace } from '../../projects/project-of-folder'
import { JsonFile } from '../../storage/json-file'

const { notes, todos } = projectContextSchema.shape

const storedPlan = z.object({
  id: z.string(),
  createdAt: z.number(),
  pinned: z.boolean(),
  sessionId: z.string().optional(),
  /** The file in the repository's folder of plans. Missing: the text lies here. */
  sharedAs: z.string().optional(),
})
export type StoredPlan = z.output<typeof storedPlan>

const storedContext = z.object({
  projectId: z.string(),
  notes: z.array(notes.element.omit({ version: true })),
  todos,
  plans: z.array(storedPlan),
})
export type StoredContext = z.output<typeof storedContext>
export type StoredNote = StoredContext['notes'][number]

/** Where the server keeps what belongs to one project. */
export type ContextShelf = {
  project: ProjectPlace
  folder: string
  file: JsonFile<StoredContext>
  /** Where the repository keeps its plans; null: it names no place. */
  sharedFolder: string | null
}

/** Ids of projects are as long as their paths, and those of plans may hold any letter. */
export const shortName = (id: string) => createHash('sha256').update(id).digest('hex').slice(0, 32)

export async function openShelf(dataDirectory: string, project: ProjectPlace): Promise<Omit<ContextShelf, 'sharedFolder'>> {
  const folder = join(dataDirectory, 'project-context', shortName(project.id))
  const empty: StoredContext = { projectId: project.id, notes: [], todos: [], plans: [] }
  return { project, folder, file: await JsonFile.open(join(folder, 'context.json'), empty, storedContext.parse) }
}
