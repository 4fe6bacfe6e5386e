/*
 * Keeps the choices for working with Linear in linear.json: whether sessions are announced on
 * issues, which project belongs to which team, and which sessions were announced already. Changes
 * are built from the value held at that moment, so that one setting doesn't overwrite another. The
 * mapping joins the stored projects with the teams that Linear lists when asked.
 */
import { join } from 'node:path'
import { z } from 'zod'
import type { LinearMapping, linearMappingChangeSchema, linearSessionSchema } from '../../src/contract/linear'
import { HttpFailure } from '../http/failure'
import { JsonFile } from '../storage/json-file'
import { addComment, listTeams } from './issues'
import type { LinearWorkspaces } from './workspaces'

/**
 * Each field falls back by itself: a damaged list of sessions becomes empty without costing anyone
 * their projects.
 */
const preferencesSchema = z.object({
  sessionComments: z.boolean().catch(false),
  /** By workspace: the project of each team, and under an empty name that of all others. */
  projects: z.record(z.string(), z.record(z.string(), z.string())).catch({}),
  /** Sessions that were told of on their issues, the newest last. */
  told: z.array(z.string()).catch([]),
})
type Preferences = z.output<typeof preferencesSchema>

/**
 * Keeps the file from growing without end. A session that has dropped out of the list could be
 * announced again.
 */
const mostTold = 2_000

/** What people have chosen for their work with Linear. */
export class LinearPreferences {
  private constructor(
    private readonly file: JsonFile<Preferences>,
    private readonly workspaces: LinearWorkspaces,
  ) {}

  static async open(dataDirectory: string, workspaces: LinearWorkspaces): Promise<LinearPreferences> {
    const nothing: Preferences = { sessionComments: false, projects: {}, told: [] }
    return new LinearPreferences(await JsonFile.open(join(dataDirectory, 'linear.json'), nothing, preferencesSchema.parse), workspaces)
  }

  get sessionComments(): boolean {
    return this.file.value.sessionComments
  }

  async setSessionComments(sessionComments: boolean): Promise<void> {
    await this.file.change((held) => ({ ...held, sessionComments }))
  }

  /**
   * A team without a project gets null and not the default, so the caller can tell the two apart.
   */
  async readMapping(workspaceId: string): Promise<LinearMapping> {
    const teams = await listTeams(this.workspaces, workspaceId)
    const projects = this.file.value.projects[workspaceId] ?? {}
    return { defaultProjectPath: projects[''] ?? null, teams: teams.map((team) => ({ ...team, projectPath: projects[team.id] ?? null })) }
  }

  /**
   * Takes the former entry out and puts one back only if there is a path. From { '': '/quay',
   * team: '/lamps' }, a null for team leaves { '': '/quay' }.
   */
  async changeMapping({ workspaceId, teamId = '', projectPath }: z.output<typeof linearMappingChangeSchema>): Promise<void> {
    await this.file.change((held) => {
      const { [teamId]: _former, ...others } = held.projects[workspaceId] ?? {}
      return { ...held, projects: { ...held.projects, [workspaceId]: { ...others, ...(projectPath && { [teamId]: projectPath }) } } }
    })
  }

  /** Written down first: colleagues would rather miss a comment than read it twice. */
  async tellOfSession({ workspaceId, identifier, sessionId, url }: z.output<typeof linearSessionSchema>): Promise<void> {
    // The issue is part of the key, so one session can be announced on several issues, once on
    // each.
    const key = `${workspaceId} ${identifier} ${sessionId}`
    if (!this.sessionComments || this.file.value.told.includes(key)) return
    await this.file.change((held) => ({ ...held, told: [...held.told, key].slice(-mostTold) }))
    // After any other failure the comment may have been written all the same, so the key stays.
    // The error goes on to the caller in both cases.
    try {
      await addComment(this.workspaces, workspaceId, identifier, `A session in Morvalen works on this${url ? `: ${url}` : '.'}`)
    } catch (error) {
      // Linear has said no, so nothing stands there.
      if (error instanceof HttpFailure && error.status < 500)
        await this.file.change((held) => ({ ...held, told: held.told.filter((one) => one !== key) }))
      throw error
    }
  }
}
