/*
 * Answers the calls that list catalogues, scan a repository for skills, preview some of them and
 * install them for the user or a project. Scans are kept in memory for a while, but what is
 * installed is looked up on disk for each answer. The work on a repository runs inside
 * `answerCatalog`, which turns its failures and conflicts into answers; the target and the body
 * are read before that, so their errors take the usual way. Installing settles all conflicts
 * before it reads the repository.
 */
import { lstat } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import {
  type SkillCatalogAnswer,
  type SkillCatalogSource,
  type SkillConflict,
  type SkillInstallation,
  skillInstallation,
  skillPreviewRequest,
  type SkillScan,
  skillScan,
  type SkillSourceAnswer,
  type SkillSourceFacts,
} from '../../../src/contract/config'
import { globalIdentityId } from '../../../src/contract/git-identities'
import { readSetting } from '../../../src/contract/settings'
import { fileCall } from '../../files/file-failures'
import { isBelow, resolveLinks } from '../../files/paths'
import { requireFitting } from '../../git/identities/choose-identity'
import { signInVariables } from '../../git/network/remote-credentials'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Room, Services } from '../../services'
import type { SettingsFile } from '../../settings/settings-file'
import { putFolder } from '../editing/put-folder'
import { inTurn } from '../editing/text-file'
import { checkName } from '../names'
import { type ConfigTarget, readTarget } from '../places'
import { takeEffect } from '../take-effect'
import { findSkillPaths, type SkillPlace, skillPlaceFor } from './skill-files'
import { countStars } from './repository-stars'
import { type Repository, type RepositoryAccess, RepositoryFailure, readRepository, readSource } from './skill-repository'
import { filesOf, findSkills, type FoundSkill, nameOf, type OwnFile, previewSkills, versionOf } from './skills-in-repository'

type CatalogEntry = SkillCatalogSource & SkillScan

const publicSources: CatalogEntry[] = [{ id: 'anthropics-skills', label: 'Anthropic', source: 'anthropics/skills' }]

const keptFor = 10 * 60_000

/** Skills that can be installed from repositories. Its calls answer failures with status 200, in a field of their own. */
export const skillCatalogRoom: Room = ({ http }, services) => {
  const { settings, workspace } = services
  const path = '/api/config/skills'
  // Shared by all requests for as long as the room lives, and filled by catalogues and by scans of
  // a typed address alike.
  const known = new Map<string, { since: number; skills: FoundSkill[]; facts: SkillSourceFacts }>()

  type Reading = { signal: AbortSignal; refresh: boolean }

  async function readCatalog(target: ConfigTarget, entry: CatalogEntry, { signal, refresh }: Reading): Promise<SkillSourceAnswer> {
    const { id: sourceId, source, subpath, gitIdentityId } = entry
    // The identity belongs to the key, so that what one identity can read is not shown to a call
    // without it. Missing parts become null: `["anthropics/skills",null,null]`.
    const key = JSON.stringify([source, subpath, gitIdentityId])
    let found = known.get(key)
    // A reading that fails throws before the entry is set, so an older one stays in place.
    if (!found || refresh || Date.now() - found.since > keptFor) {
      const access = { signal, signIn: await findSignIn(services, entry) }
      // The stars can't spoil the scan, since `countStars` gives undefined where it fails.
      const [{ skills, repoUpdatedAt }, stars] = await Promise.all([
        readRepository(source, access, async (repository) => ({
          skills: await findSkills(repository, entry),
          repoUpdatedAt: repository.updatedAt,
        })),
        countStars(services.environment, source),
      ])
      found = { since: Date.now(), skills, facts: { stars, repoUpdatedAt } }
      // Clears out what has expired whenever something new comes in; otherwise every address ever
      // scanned would stay in memory. A Map allows deleting while it is walked.
      for (const [other, { since }] of known) if (Date.now() - since > keptFor) known.delete(other)
      known.set(key, found)
    }
    // Read anew even if the scan was kept, so that an installation or a removal shows at once.
    const installed = await findSkillPaths(target.places)
    const items = found.skills.map((skill) => {
      // Compared by folder, as that is where installing would write: `skills/lint/SKILL.md` gives
      // `lint`, whatever the file says. The first match in the order of the places wins.
      const present = installed.find(({ path: file }) => basename(dirname(file)) === skill.skillName)
      return {
        ...skill,
        sourceId,
        repoSource: source,
        repoSubpath: subpath,
        gitIdentityId,
        installed: { isInstalled: present !== undefined, scope: present?.scope, source: present?.source, path: present?.path },
      }
    })
    return { items, ...found.facts }
  }

  http.get(`${path}/catalog`, () => {
    return answerJson({ ok: true, sources: listSources(settings).map(({ id, label, source }) => ({ id, label, source })) })
  })

  http.get(
    `${path}/catalog/source`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const { sourceId, refresh } = context.req.query()
      const entry = listSources(settings).find(({ id }) => id === sourceId)
      return answerCatalog(async () => {
        // Thrown inside the callback, so that it becomes an answer with `ok: false`.
        if (!entry) throw new RepositoryFailure('unknown', 'This catalog does not exist any more.', 'gone')
        return readCatalog(target, entry, { signal: context.req.raw.signal, refresh: refresh === 'true' })
      })
    }),
  )

  http.post(
    `${path}/scan`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const scan = await readBody(context.req.raw, skillScan)
      // A typed address is read anew each time. The result is still kept, and a catalogue with the
      // same source, subpath and identity can use it.
      const reading = { signal: context.req.raw.signal, refresh: true }
      return answerCatalog(() => readCatalog(target, { id: '', label: '', ...scan }, reading))
    }),
  )

  http.post(
    `${path}/preview`,
    fileCall(async (context) => {
      await readTarget(context.req.raw, workspace)
      const { source, selections, ...scan } = await readBody(context.req.raw, skillPreviewRequest)
      return answerCatalog(async () => {
        const access = { signal: context.req.raw.signal, signIn: await findSignIn(services, { source, ...scan }) }
        const wanted = selections.map(({ skillDir }) => ({ skillDir, skillName: nameOf(skillDir, source) }))
        return { skills: await readRepository(source, access, (repository) => previewSkills(repository, wanted)) }
      })
    }),
  )

  http.post(
    `${path}/install`,
    fileCall(async (context) => {
      const target = await readTarget(context.req.raw, workspace)
      const installation = await readBody(context.req.raw, skillInstallation)
      const { scope, targetSource = 'opencode' } = installation
      const place = skillPlaceFor(target, scope, targetSource)
      // Stands outside `answerCatalog` and before any writing. Users may keep their own folders
      // behind links, so only projects are checked.
      if (scope === 'project') await refuseOutside(place, target)
      return answerCatalog(async () => {
        const signIn = await findSignIn(services, installation)
        const skipped = await install(installation, place, { signal: context.req.raw.signal, signIn })
        const directory = scope === 'project' ? target.directory : null
        return { skipped, ...(await takeEffect(services, { event: 'skill.updated', directory, path: place.folder })) }
      })
    }),
  )
}

function listSources(settings: SettingsFile): CatalogEntry[] {
  // The public sources stand first, and as entries are looked up by the first matching id, a
  // setting can't take the place of one.
  return [...publicSources, ...(readSetting(settings.read(), 'skillCatalogs') ?? [])]
}

/** For the git identity that was chosen for this repository. Without one, git signs in as it does by itself. */
async function findSignIn(services: Services, { source, gitIdentityId }: SkillScan): Promise<RepositoryAccess['signIn']> {
  if (!gitIdentityId || gitIdentityId === globalIdentityId) return {}
  const address = readSource(source)
  try {
    return await signInVariables(services, requireFitting(services, services.identities.require(gitIdentityId), [address]), [address])
  } catch (error) {
    // An identity that is gone or doesn't fit is reported as `authRequired` in the answer, rather
    // than with the status of the HttpFailure.
    if (error instanceof HttpFailure) throw new RepositoryFailure('authRequired', error.message, error.fields.code as string)
    throw error
  }
}

/** A project that came from elsewhere may have a link there, and overwriting would then replace any folder of the user. */
async function refuseOutside({ folder }: SkillPlace, { places }: ConfigTarget): Promise<void> {
  // Needs at least one project place; the root of the last one is the limit.
  const root = places.findLast(({ scope }) => scope === 'project')!.root
  // Both sides are resolved: if the project itself were opened through a link, its own folder
  // would otherwise seem to lie outside.
  if (isBelow(await resolveLinks(folder), await resolveLinks(root))) return
  throw new HttpFailure(400, `${folder} is a link that leads out of the project.`)
}

/**
 * Carries the skills still to be decided from `install` to `answerCatalog`, so that the client can
 * ask and call again with `conflictDecisions`.
 */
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
    // Anything else goes on to the caller, so an HttpFailure keeps its own status.
    if (!(error instanceof RepositoryFailure)) throw error
    const { kind, message, code } = error
    return answerJson({ ok: false, error: { kind, message, code } } satisfies SkillCatalogAnswer<Fields>)
  }
}

// ---- installing

type Skipped = { skillName: string; reason?: string }
/**
 * `exists` is what was found before the repository was read, and all decisions rest on it.
 */
type Chosen = { skillName: string; skillDir: string; version?: string; exists: boolean }

/**
 * Sorts the chosen skills into those to add, overwrite, skip or ask about, and stops if there is
 * any to ask about. Then it reads the repository once for all that remain and writes them folder
 * by folder. The result names the skipped ones.
 */
async function install(installation: SkillInstallation, place: SkillPlace, access: RepositoryAccess): Promise<Skipped[]> {
  const { source, selections, conflictPolicy = 'prompt', conflictDecisions = {} } = installation
  const chosen = await Promise.all(
    selections.map(async ({ skillDir, version }): Promise<Chosen> => {
      const skillName = checkName(nameOf(skillDir, source))
      // `lstat` doesn't follow links, so a link whose target is gone still counts as existing.
      const present = await lstat(join(place.folder, skillName)).catch(() => null)
      return { skillName, skillDir, version, exists: present !== null }
    }),
  )
  // `a/lint` and `b/lint` would both go to the folder `lint`: one name for two skills, so the set
  // is smaller than the list.
  if (new Set(chosen.map(({ skillName }) => skillName)).size < chosen.length) {
    throw new RepositoryFailure('unknown', 'Two of the chosen skills have the same name.', 'skill-names-equal')
  }
  const undecided = conflictPolicy === 'skipAll' ? 'skip' : 'ask'
  // A decision about a single skill goes before the policy, and is ignored if the skill isn't
  // there yet: with `skipAll` and `lint: 'overwrite'`, an existing `lint` is replaced and other
  // existing ones are skipped.
  const decide = ({ skillName, exists }: Chosen) => (exists ? (conflictDecisions[skillName] ?? undecided) : 'add')
  const open = chosen.filter((skill) => decide(skill) === 'ask')
  const { scope, source: tool } = place
  if (open.length > 0) {
    throw new SkillConflicts(open.map(({ skillName }) => ({ skillName, scope, source: tool, path: join(place.folder, skillName) })))
  }

  const wanted = chosen.filter((skill) => decide(skill) !== 'skip')
  if (wanted.length > 0) {
    await readRepository(source, access, async (repository) => {
      // Checks the versions of all skills before the first folder is written, so one that has
      // changed stops the whole installation.
      const folders = wanted.map((skill) => ({ skill, files: chosenFiles(repository, skill) }))
      const all = folders.flatMap(({ files }) => files)
      const contents = await repository.read(all)
      // Contents come in the order of `all`. The key is the file object and not its path, since
      // each skill has a `SKILL.md` of its own.
      const contentOf = new Map(all.map((file, index) => [file, contents[index]!]))
      for (const { skill, files } of folders) {
        const written = files.map((file) => ({ path: file.ownPath, isExecutable: file.isExecutable, content: contentOf.get(file)! }))
        // For a skill to add, `overwrite` stays false even if its folder has turned up since the
        // check.
        await inTurn(() => putFolder(join(place.folder, skill.skillName), written, { overwrite: decide(skill) === 'overwrite' }))
      }
    })
  }
  return chosen.filter((skill) => decide(skill) === 'skip').map(({ skillName }) => ({ skillName, reason: 'It exists already.' }))
}

function chosenFiles(repository: Repository, { skillDir, skillName, version }: Chosen): OwnFile[] {
  const files = filesOf(repository, skillDir, skillName)
  // The version is made from the files as they are now, so it matches only if they are those that
  // were looked at. Without a version the current files are taken.
  if (!version || version === versionOf(files)) return files
  throw new RepositoryFailure('changed', `The skill "${skillName}" was changed in its repository meanwhile. Look at it again.`, 'changed')
}
