import type { Project } from '@opencode-ai/client'
import { stat } from 'node:fs/promises'
import { z } from 'zod'
import { JsonFile } from '../../storage/json-file'
import type { Projects } from '../kernel'
import type { ProjectRoot } from './project-root'

const storedProjects = z.array(
  z.object({
    id: z.string(),
    canonical: z.string(),
    vcs: z.literal('git').optional(),
    time: z.object({ created: z.number(), updated: z.number() }),
    sandboxes: z.array(z.string()),
  }),
)
type StoredProject = z.infer<typeof storedProjects>[number]

/** The projects that somebody has worked in. */
export class ProjectList implements Projects {
  private constructor(private readonly file: JsonFile<StoredProject[]>) {}

  static async open(path: string): Promise<ProjectList> {
    return new ProjectList(await JsonFile.open(path, [], (raw) => storedProjects.parse(raw)))
  }

  /** The projects whose folder is still there. */
  async list(): Promise<Project[]> {
    const present = await Promise.all(this.file.value.map((project) => isDirectory(project.canonical)))
    return this.file.value.filter((_project, index) => present[index])
  }

  async get(projectID: string): Promise<Project | null> {
    return this.file.value.find((project) => project.id === projectID) ?? null
  }

  async setSandboxes(projectID: string, directories: string[]): Promise<void> {
    await this.#change(projectID, (project) => ({ ...project, sandboxes: directories }))
  }

  /** Notes that a project is in use. */
  async note(root: ProjectRoot): Promise<void> {
    const known = this.file.value.find((project) => project.id === root.id)
    if (!known) {
      const now = Date.now()
      const project: StoredProject = { id: root.id, canonical: root.canonical, time: { created: now, updated: now }, sandboxes: [] }
      if (root.vcs) project.vcs = root.vcs
      this.file.value = [...this.file.value, project]
      await this.file.save()
    } else if (root.vcs && !known.vcs) {
      await this.#change(root.id, (project) => ({ ...project, vcs: 'git' }))
    }
  }

  async #change(projectID: string, change: (project: StoredProject) => StoredProject): Promise<void> {
    this.file.value = this.file.value.map((project) =>
      project.id === projectID ? { ...change(project), time: { ...project.time, updated: Date.now() } } : project,
    )
    await this.file.save()
  }
}

async function isDirectory(path: string): Promise<boolean> {
  return stat(path).then((found) => found.isDirectory(), () => false)
}
