import type { SkillInfo } from '@opencode/client'
import { lstat, readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { ConfigScope, SkillSource } from '../../../src/contract/config'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import { listFiles } from '../definitions/definitions'
import { type DefinitionText, parseDefinition } from '../editing/definition-text'
import type { NewFile } from '../editing/put-folder'
import { readText } from '../editing/text-file'
import { pathInside } from '../names'
import { type ConfigPlace, type ConfigTarget, placeFor } from '../places'

/** A folder whose subfolders are skills. */
export type SkillPlace = { scope: ConfigScope; source: SkillSource; folder: string }

/** The SKILL.md of a skill, and where that is below `folder`. */
type SkillPath = SkillPlace & { path: string; relativePath: string }

export type SkillFile = SkillPath & DefinitionText & { name: string }

export const skillFileName = 'SKILL.md'

/** OpenCode's own folders and those of other tools that it reads, what counts most first. */
export function findSkillPlaces(places: readonly ConfigPlace[]): SkillPlace[] {
  const own = places.map(({ scope, folder }): SkillPlace => ({ scope, source: 'opencode', folder: join(folder, 'skills') }))
  const others = places.flatMap(({ scope, root }): SkillPlace[] => [
    { scope, source: 'agents', folder: join(root, '.agents', 'skills') },
    { scope, source: 'claude', folder: join(root, '.claude', 'skills') },
  ])
  return [...own, ...others]
}

/** Where new skills of this kind go. */
export function skillPlaceFor(target: ConfigTarget, scope: ConfigScope, source: SkillSource): SkillPlace {
  const { folder } = placeFor(target, scope)
  const places = findSkillPlaces(target.places.filter((place) => place.folder === folder))
  return places.find((place) => place.source === source)!
}

/** Where there is a SKILL.md, whatever is in it, in the order of the places. */
export async function findSkillPaths(places: readonly ConfigPlace[]): Promise<SkillPath[]> {
  const found = await Promise.all(
    findSkillPlaces(places).map(async (place) => {
      const paths = (await listFiles(place.folder)).filter((path) => path.endsWith(`/${skillFileName}`))
      return paths.map((relativePath) => ({ ...place, relativePath, path: join(place.folder, relativePath) }))
    }),
  )
  return found.flat()
}

/** All that can be read, in the same order. */
export async function listSkillFiles(places: readonly ConfigPlace[]): Promise<SkillFile[]> {
  const paths = await findSkillPaths(places)
  const found = await Promise.all(paths.map((skill) => readSkillFile(skill).catch(() => null)))
  return found.flatMap((skill) => skill ?? [])
}

async function readSkillFile(skill: SkillPath): Promise<SkillFile | null> {
  const content = await readText(skill.path)
  if (content === null) return null
  const { fields, text } = parseDefinition(skill.path, content)
  const name = typeof fields.name === 'string' && fields.name ? fields.name : skill.relativePath.split('/').at(-2)!
  return { ...skill, name, fields, text }
}

/** The skills that OpenCode uses; null while it cannot be asked. */
export function readUsedSkills(openCode: OpenCodeLink, directory: string | null): Promise<SkillInfo[] | null> {
  return readOpenCodeData<SkillInfo[]>(openCode, '/api/skill', directory).catch(() => null)
}

type Wanted = { name: string; scope?: string; source?: string }

/**
 * The user may keep their own skills behind links, as in a folder of dotfiles. A link in a project, or below another skill, may be a
 * stranger's: it must not lead out of its folder.
 */
async function checkLinks({ scope, folder, relativePath }: SkillPath): Promise<void> {
  if (scope === 'project') return void (await pathInside(folder, relativePath))
  const parents = relativePath.split('/').slice(0, -2)
  for (const [index] of parents.entries()) {
    const parent = parents.slice(0, index + 1).join('/')
    const isSkill = await lstat(join(folder, parent, skillFileName)).catch(() => null)
    if (isSkill) return void (await pathInside(join(folder, parent), relativePath.slice(parent.length + 1)))
  }
}

/** Of several with this name the one that the list shows: the one that OpenCode uses, else the first. */
export async function findSkillFile(openCode: OpenCodeLink, target: ConfigTarget, wanted: Wanted): Promise<SkillFile | null> {
  const { name, scope, source } = wanted
  const found = (await listSkillFiles(target.places)).filter(
    (candidate) => candidate.name === name && (!scope || candidate.scope === scope) && (!source || candidate.source === source),
  )
  const used = found.length > 1 ? await readUsedSkills(openCode, target.directory) : null
  const skill = found.find(({ path }) => used?.some((info) => info.path === path)) ?? found[0]
  if (skill) await checkLinks(skill)
  return skill ?? null
}

/** The one whose SKILL.md this is, also when that can't be read. */
export async function findSkillPath(target: ConfigTarget, path: string): Promise<SkillPath | null> {
  const skill = (await findSkillPaths(target.places)).find((candidate) => candidate.path === path) ?? null
  if (skill) await checkLinks(skill)
  return skill
}

export function requireSkill<Skill extends SkillPath>(skill: Skill | null, name: string): Skill {
  if (!skill) throw new HttpFailure(404, `The skill "${name}" was not found among the files that can be changed here.`, { code: 'gone' })
  return skill
}

/** The files beside its SKILL.md. */
export async function listSupportingFiles({ path }: Pick<SkillFile, 'path'>): Promise<{ path: string }[]> {
  return (await listFiles(dirname(path))).filter((file) => file !== skillFileName).map((file) => ({ path: file }))
}

/** The files beside a SKILL.md with what is in them. Other skills below it stay where they are. */
export async function readSupportingFiles(skill: Pick<SkillFile, 'path'>): Promise<NewFile[]> {
  const folder = dirname(skill.path)
  const listed = await listSupportingFiles(skill)
  const others = listed.filter(({ path }) => path.endsWith(`/${skillFileName}`)).map(({ path }) => dirname(path))
  const own = listed.filter(({ path }) => !others.some((other) => path.startsWith(`${other}/`)))
  return Promise.all(
    own.map(async ({ path }) => {
      const place = await pathInside(folder, path)
      return { path, content: await readFile(place), isExecutable: ((await stat(place)).mode & 0o100) !== 0 }
    }),
  )
}

/** Skills that OpenCode has from elsewhere: a package, or a folder that its configuration names. */
export function describeForeignSkill({ name, description, path }: SkillInfo, directory: string | null) {
  const scope: ConfigScope = directory !== null && path.startsWith(directory) ? 'project' : 'user'
  return { name, path, scope, source: 'opencode' as const, sources: { md: { description } }, renamable: false }
}
