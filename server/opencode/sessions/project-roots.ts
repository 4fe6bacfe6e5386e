import type { Project } from '@opencode/client'
import type { OpenCodeLink } from '../link/open-code-link'

const longestWait = 3_000
/** A project that OpenCode did not list is not asked for again before this time. */
const askAgainAfter = 10_000

/** The root folders of OpenCode's projects. Session records only name the project's id. */
export class ProjectRoots {
  readonly #openCode: OpenCodeLink
  #roots = new Map<string, string>()
  /** When a project that has no root here was last asked for. */
  readonly #missedAt = new Map<string, number>()
  #reading: Promise<void> = Promise.resolve()

  constructor(openCode: OpenCodeLink) {
    this.#openCode = openCode
  }

  /** Looks these projects up, so that `get` knows them. Never fails: without an answer their roots stay unknown. */
  async learn(projectIds: string[]): Promise<void> {
    const now = performance.now()
    const missing = projectIds.filter((id) => !this.#roots.has(id))
    const unasked = missing.filter((id) => now - (this.#missedAt.get(id) ?? -Infinity) > askAgainAfter)
    if (unasked.length > 0) this.#reading = this.#read()
    for (const id of unasked) this.#missedAt.set(id, now)
    if (missing.length > 0) await this.#reading
  }

  async #read(): Promise<void> {
    try {
      const response = await this.#openCode.request('/api/project', { signal: AbortSignal.timeout(longestWait) })
      const projects = (await response.json()) as Project[]
      this.#roots = new Map(projects.map((project) => [project.id, project.canonical]))
    } catch {
      // The next list of sessions asks again.
    }
  }

  get(projectId: string): string | undefined {
    return this.#roots.get(projectId)
  }
}
