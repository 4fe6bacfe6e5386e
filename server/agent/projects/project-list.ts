/*
 * Keeps the stored list of projects, told apart by id. `note` adds a project on first use and
 * later records when it has become a git repository; `list` joins the entries with the times of
 * their sessions. A project whose folder is gone is left out of the answer but stays stored.
 */
import type { Project, SessionInfo } from '@opencode/client'
import { z } from 'zod'
import { JsonFile } from '../../storage/json-file'
import { isDirectory } from './is-directory'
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
export class ProjectList {
  private constructor(private readonly file: JsonFile<StoredProject[]>) {}

  static async open(path: string): Promise<ProjectList> {
    return new ProjectList(await JsonFile.open(path, [], (raw) => storedProjects.parse(raw)))
  }

  /** The projects whose folder is still there. Their sessions tell when somebody last worked in them. */
  async list(sessions: SessionInfo[]): Promise<Project[]> {
    const active = new Map<string, number>()
    // Keeps the latest time of a project's sessions: 5 and then 3 leaves 5. A project without
    // sessions falls back on its own `updated`.
    for (const { projectID, time } of sessions) active.set(projectID, Math.max(active.get(projectID) ?? 0, time.updated))
    const present = await Promise.all(this.file.value.map((project) => isDirectory(project.canonical)))
    // `present` goes by position. A project added while the folders were being checked has no
    // entry there and first shows in the next call.
    return this.file.value
      .filter((_project, index) => present[index])
      .map((project) => ({ ...project, time: { ...project.time, active: active.get(project.id) ?? project.time.updated } }))
  }

  /** Notes that a project is in use. */
  async note(root: ProjectRoot): Promise<void> {
    // No await lies between this search and the assignment, so two calls at once don't add a
    // project twice.
    const known = this.file.value.find((project) => project.id === root.id)
    if (!known) {
      const now = Date.now()
      const project: StoredProject = { id: root.id, canonical: root.canonical, time: { created: now, updated: now }, sandboxes: [] }
      if (root.vcs) project.vcs = root.vcs
      this.file.value = [...this.file.value, project]
      await this.file.save()
    } else if (root.vcs && !known.vcs) {
      // Goes one way only: a known 'git' is not taken back when a later root has none.
      const changed: StoredProject = { ...known, vcs: 'git', time: { ...known.time, updated: Date.now() } }
      this.file.value = this.file.value.map((project) => (project === known ? changed : project))
      await this.file.save()
    }
  }
}
