/*
 * Turns the bare list of files of a cloned repository into skills, and into a preview of what
 * would be written for chosen ones. Paths alone decide which skills there are and which files
 * belong to them; contents are then fetched in one call of `read`, whose answers come in the order
 * asked and are matched by index. All of this has to finish inside the callback of
 * `readRepository`, since the clone is removed after it.
 */
import { isUtf8 } from 'node:buffer'
import { createHash } from 'node:crypto'
import { basename } from 'node:path'
import type { SkillCatalogItem, SkillPreview, SkillScan } from '../../../src/contract/config'
import { parseDefinition } from '../editing/definition-text'
import { skillFileName } from './skill-files'
import { type Repository, RepositoryFailure, type RepositoryFile } from './skill-repository'

// Which skills a repository has, and what belongs to each.

/** What a source holds, whoever asks; whether it is installed is looked up each time. */
export type FoundSkill = Omit<SkillCatalogItem, 'sourceId' | 'installed' | 'repoSource' | 'repoSubpath' | 'gitIdentityId'>

const mostSkills = 500
const longestSkillFile = 1024 * 1024

export async function findSkills(repository: Repository, { source, subpath = '' }: SkillScan): Promise<FoundSkill[]> {
  // Drops empty parts, so that "/tools//web/" becomes "tools/web" and compares with git's paths,
  // which have no slash at either end.
  const below = subpath.split('/').filter(Boolean).join('/')
  // The slash put before both sides lets a SKILL.md at the top match, but not a file whose name
  // merely ends that way. The slash after `below` keeps "tools" from taking in "tools-old".
  const files = repository.files
    .filter(({ path }) => `/${path}`.endsWith(`/${skillFileName}`) && (below === '' || path.startsWith(`${below}/`)))
    .slice(0, mostSkills)
  // Longer ones are not read but stay in the result: they have no entry in `texts`, which
  // `describeFound` reports as too long.
  const short = files.filter(({ size }) => size <= longestSkillFile)
  const contents = await repository.read(short)
  const texts = new Map(short.map(({ path }, index) => [path, contents[index]!.toString('utf8')]))
  return files.map(({ path }) => describeFound(path, texts.get(path), source))
}

/** A skill at the top of its repository is called like that. */
export function nameOf(skillDir: string, source: string): string {
  // With an empty `skillDir` the source gives the name: "owner/tools.git" becomes "tools".
  return basename(skillDir || source.replace(/\.git$/i, ''))
}

function describeFound(path: string, content: string | undefined, source: string): FoundSkill {
  // The extra 1 is the slash: "web/forms/SKILL.md" gives "web/forms".
  const skillDir = path === skillFileName ? '' : path.slice(0, -skillFileName.length - 1)
  const skillName = nameOf(skillDir, source)
  if (content === undefined) return { skillDir, skillName, installable: false, warnings: ['Its SKILL.md is too long.'] }
  try {
    const { name, description } = parseDefinition(path, content).fields
    const warnings = typeof description === 'string' ? [] : ['It has no description, so the agent cannot tell when to use it.']
    return {
      skillDir,
      skillName,
      warnings,
      frontmatterName: typeof name === 'string' ? name : undefined,
      description: typeof description === 'string' ? description : undefined,
      installable: true,
    }
  } catch {
    // One damaged SKILL.md becomes an entry that cannot be installed, instead of failing the whole
    // scan.
    return { skillDir, skillName, installable: false, warnings: ['The fields of its SKILL.md cannot be read.'] }
  }
}

export type OwnFile = RepositoryFile & { /** Below the folder of the skill. */ ownPath: string }

const mostFiles = 2_000

/** All files of a skill, its SKILL.md first. */
export function filesOf({ files }: Repository, skillDir: string, skillName: string): OwnFile[] {
  // For a skill at the top the prefix is empty, so the whole repository belongs to it, other
  // skills included.
  const start = skillDir === '' ? '' : `${skillDir}/`
  const own = files.filter(({ path }) => path.startsWith(start)).map((file) => ({ ...file, ownPath: file.path.slice(start.length) }))
  const first = own.find(({ ownPath }) => ownPath === skillFileName)
  if (!first) throw new RepositoryFailure('changed', `The repository has no skill "${skillName}" any more.`, 'gone')
  if (own.length > mostFiles) throw new RepositoryFailure('unknown', `The skill "${skillName}" has too many files.`, 'repository-too-large')
  return [first, ...own.filter((file) => file !== first)]
}

/**
 * Hashes path, git's hash and the executable bit in the order given, so lists should come from
 * `filesOf`. Paths are those below the skill: moving its folder leaves the version as it was.
 */
export function versionOf(files: readonly OwnFile[]): string {
  const facts = files.map(({ ownPath, hash, isExecutable }) => [ownPath, hash, isExecutable])
  return createHash('sha256').update(JSON.stringify(facts)).digest('hex')
}

const longestText = 200 * 1024
const longestPreview = 4 * 1024 * 1024

/** What an installation of these skills would write. */
export async function previewSkills(
  repository: Repository,
  skills: readonly Pick<SkillPreview, 'skillDir' | 'skillName'>[],
): Promise<SkillPreview[]> {
  const found = skills.map((skill) => ({ skill, files: filesOf(repository, skill.skillDir, skill.skillName) }))
  let left = longestPreview
  // One budget serves all skills. A file over 200 KiB is skipped without costing anything, as the
  // subtraction is not reached. The first file that overdraws the budget leaves it negative, so no
  // later one is shown either.
  const shown = found.flatMap(({ files }) => files).filter(({ size }) => size <= longestText && (left -= size) >= 0)
  const contents = await repository.read(shown)
  // Keyed by the object, not the path: two skills can both have a SKILL.md, and `filesOf` makes
  // new objects for each.
  const texts = new Map(shown.map((file, index) => [file, toText(contents[index]!)]))
  return found.map(({ skill, files }) => ({
    ...skill,
    version: versionOf(files),
    files: files.map((file) => ({ path: file.ownPath, size: file.size, isExecutable: file.isExecutable, text: texts.get(file) })),
  }))
}

/**
 * A zero byte is valid UTF-8, so it needs its own test to tell binary content from text.
 */
function toText(content: Buffer): string | undefined {
  return isUtf8(content) && !content.includes(0) ? content.toString('utf8') : undefined
}
