import { stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import {
  type SkillCatalogAnswer, type SkillCatalogItem, type SkillCatalogSource, type SkillConflict, type SkillInstallation,
  skillInstallation, type SkillScan, skillScan,
} from '../../../src/contract/config'
import { readSetting } from '../../../src/contract/settings'
import { answerJson, fileCall } from '../../files/calls'
import { readBody } from '../../http/body'
import type { Room, SettingsFile } from '../../services'
import { parseDefinition } from '../editing/definition-text'
import { checkName } from '../names'
import { type ConfigTarget, readTarget } from '../places'
import { putFolder } from '../editing/put-folder'
import { listSkillFiles, skillFileName, type SkillPlace, skillPlaceFor } from './skill-files'
import { type Repository, RepositoryFailure, type RepositoryFile, readRepository } from './skill-repository'
import { takeEffect } from '../take-effect'
import { inTurn } from '../editing/text-file'

type CatalogEntry = SkillCatalogSource & SkillScan

const publicSources: CatalogEntry[] = [{ id: 'anthropics-skills', label: 'Anthropic', source: 'anthropics/skills' }]

/** What a source holds, whoever asks; whether it is installed is looked up each time. */
type FoundSkill = Omit<SkillCatalogItem, 'sourceId' | 'installed' | 'repoSource' | 'repoSubpath' | 'gitIdentityId'>

const keptFor = 10 * 60_000

/** Skills that can be installed from repositories. Its calls answer failures with status 200, in a field of their own. */
export const skillCatalogRoom: Room = ({ http }, services) => {
  const { settings, workspace } = services
  const path = '/api/config/skills'
  const known = new Map<string, { since: number; skills: FoundSkill[] }>()

  type Reading = { signal: AbortSignal; refresh: boolean }

  async function listItems(target: ConfigTarget, entry: CatalogEntry, { signal, refresh }: Reading): Promise<SkillCatalogItem[]> {
    refuseIdentity(entry)
    const { id: sourceId, source, subpath, gitIdentityId } = entry
    const key = JSON.stringify([source, subpath])
    let found = known.get(key)
    if (!found || refresh || Date.now() - found.since > keptFor) {
      found = { since: Date.now(), skills: await readRepository(source, signal, (repository) => findSkills(repository, entry)) }
      known.set(key, found)
    }
    const installed = await listSkillFiles(target.places)
    return found.skills.map((skill) => {
      const present = installed.find(({ path: file }) => basename(join(file, '..')) === skill.skillName)
      return {
        ...skill, sourceId, repoSource: source, repoSubpath: subpath, gitIdentityId,
        installed: { isInstalled: present !== undefined, scope: present?.scope },
      }
    })
  }

  http.get(`${path}/catalog`, () => {
    return answerJson({ ok: true, sources: listSources(settings).map(({ id, label, source }) => ({ id, label, source })) })
  })

  http.get(`${path}/catalog/source`, fileCall(async (context) => {
    const target = await readTarget(context.req.raw, workspace)
    const { sourceId, refresh } = context.req.query()
    const entry = listSources(settings).find(({ id }) => id === sourceId)
    return answerCatalog(async () => {
      if (!entry) throw new RepositoryFailure('unknown', 'This catalogue does not exist any more.')
      return { items: await listItems(target, entry, { signal: context.req.raw.signal, refresh: refresh === 'true' }) }
    })
  }))

  http.post(`${path}/scan`, fileCall(async (context) => {
    const target = await readTarget(context.req.raw, workspace)
    const scan = await readBody(context.req.raw, skillScan)
    const reading = { signal: context.req.raw.signal, refresh: true }
    return answerCatalog(async () => ({ items: await listItems(target, { id: '', label: '', ...scan }, reading) }))
  }))

  http.post(`${path}/install`, fileCall(async (context) => {
    const target = await readTarget(context.req.raw, workspace)
    const installation = await readBody(context.req.raw, skillInstallation)
    const { scope, targetSource = 'opencode' } = installation
    const place = skillPlaceFor(target, scope, targetSource)
    return answerCatalog(async () => {
      refuseIdentity(installation)
      const skipped = await install(installation, place, context.req.raw.signal)
      const directory = scope === 'project' ? target.directory : null
      return { skipped, ...(await takeEffect(services, { event: 'skill.updated', directory, path: place.folder })) }
    })
  }))
}

function listSources(settings: SettingsFile): CatalogEntry[] {
  return [...publicSources, ...(readSetting(settings.read(), 'skillCatalogs') ?? [])]
}

/** "global" are the machine's own git credentials. */
function refuseIdentity({ gitIdentityId }: SkillScan): void {
  if (!gitIdentityId || gitIdentityId === 'global') return
  throw new RepositoryFailure('authRequired', 'This server does not have the chosen git identity.')
}

class SkillConflicts extends Error {
  constructor(readonly conflicts: SkillConflict[]) {
    super('Some of these skills exist already.')
  }
}

async function answerCatalog<Fields extends object>(read: () => Promise<Fields>): Promise<Response> {
  try {
    return answerJson({ ok: true, ...(await read()) } satisfies SkillCatalogAnswer<Fields>)
  } catch (error) {
    if (error instanceof SkillConflicts) {
      const { message, conflicts } = error
      return answerJson({ ok: false, error: { kind: 'conflicts', message, conflicts } } satisfies SkillCatalogAnswer<Fields>)
    }
    if (!(error instanceof RepositoryFailure)) throw error
    return answerJson({ ok: false, error: { kind: error.kind, message: error.message } } satisfies SkillCatalogAnswer<Fields>)
  }
}

// ---- what a repository holds

const mostSkills = 500

async function findSkills(repository: Repository, { source, subpath = '' }: SkillScan): Promise<FoundSkill[]> {
  const below = subpath.split('/').filter(Boolean).join('/')
  const files = repository.files
    .filter(({ path }) => `/${path}`.endsWith(`/${skillFileName}`) && (below === '' || path.startsWith(`${below}/`)))
    .slice(0, mostSkills)
  const contents = await repository.read(files)
  return files.map(({ path }, index) => describeFound(path, contents[index]!.toString('utf8'), source))
}

/** A skill at the top of its repository is called like that. */
function nameOf(skillDir: string, source: string): string {
  return basename(skillDir || source.replace(/\.git$/i, ''))
}

function describeFound(path: string, content: string, source: string): FoundSkill {
  const skillDir = path === skillFileName ? '' : path.slice(0, -skillFileName.length - 1)
  const skillName = nameOf(skillDir, source)
  try {
    const { name, description } = parseDefinition(path, content).fields
    const warnings = typeof description === 'string' ? [] : ['It has no description, so the agent cannot tell when to use it.']
    return {
      skillDir, skillName, warnings,
      frontmatterName: typeof name === 'string' ? name : undefined,
      description: typeof description === 'string' ? description : undefined,
      installable: true,
    }
  } catch {
    return { skillDir, skillName, installable: false, warnings: ['The fields of its SKILL.md cannot be read.'] }
  }
}

// ---- installing

type Skipped = { skillName: string; reason?: string }
type Chosen = { skillName: string; skillDir: string; exists: boolean }

async function install(installation: SkillInstallation, place: SkillPlace, signal: AbortSignal): Promise<Skipped[]> {
  const { source, selections, conflictPolicy = 'prompt', conflictDecisions = {} } = installation
  const chosen = await Promise.all(selections.map(async ({ skillDir }): Promise<Chosen> => {
    const skillName = checkName(nameOf(skillDir, source))
    return { skillName, skillDir, exists: (await stat(join(place.folder, skillName)).catch(() => null)) !== null }
  }))
  if (new Set(chosen.map(({ skillName }) => skillName)).size < chosen.length) {
    throw new RepositoryFailure('unknown', 'Two of the chosen skills have the same name.')
  }
  const undecided = conflictPolicy === 'skipAll' ? 'skip' : 'ask'
  const decide = ({ skillName, exists }: Chosen) => (exists ? (conflictDecisions[skillName] ?? undecided) : 'add')
  const open = chosen.filter((skill) => decide(skill) === 'ask')
  const { scope, source: tool } = place
  if (open.length > 0) throw new SkillConflicts(open.map(({ skillName }) => ({ skillName, scope, source: tool })))

  const wanted = chosen.filter((skill) => decide(skill) !== 'skip')
  if (wanted.length > 0) {
    await readRepository(source, signal, async (repository) => {
      const folders = await Promise.all(wanted.map(async (skill) => ({ skill, files: await readFolder(repository, skill) })))
      for (const { skill, files } of folders) {
        await inTurn(() => putFolder(join(place.folder, skill.skillName), files, { overwrite: decide(skill) === 'overwrite' }))
      }
    })
  }
  return chosen.filter((skill) => decide(skill) === 'skip').map(({ skillName }) => ({ skillName, reason: 'It exists already.' }))
}

async function readFolder(repository: Repository, { skillDir, skillName }: Chosen) {
  const start = skillDir === '' ? '' : `${skillDir}/`
  const files: RepositoryFile[] = repository.files.filter(({ path }) => path.startsWith(start))
  if (!files.some(({ path }) => path === start + skillFileName)) {
    throw new RepositoryFailure('unknown', `The repository has no skill "${skillName}" any more.`)
  }
  const contents = await repository.read(files)
  return files.map(({ path, isExecutable }, index) => {
    return { path: path.slice(start.length), content: contents[index]!, isExecutable }
  })
}
