import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import type { SkillInfo } from '@opencode/client'
import { writeFileSafely } from '../../storage/json-file'
import type { AgentLocation } from '../kernel'
import { configDirectories, projectFolders, readConfigDocuments, sharedSkillFolders } from './config-documents'
import { readDefinitions, type Definition } from './definition-files'

const ownSkill = [
  '---',
  'name: morvalen-demonstration',
  'description: How the scripts of the demonstration agent are played',
  '---',
  '',
  '# The demonstration agent',
  '',
  'This agent has no language model. It plays scripts whose steps really happen in the project folder.',
  '',
  '1. `/show` lists the scripts.',
  '2. `/show NAME` plays one.',
  '3. Files are changed only below `morvalen-demo/`, which can be deleted at any time.',
  '',
].join('\n')

/** Puts the skill that every project has where it is found like any other. */
export async function installOwnSkill(dataDirectory: string): Promise<void> {
  await writeFileSafely(join(dataDirectory, 'skills', 'morvalen-demonstration', 'SKILL.md'), ownSkill)
}

/** Every folder with a SKILL.md, wherever OpenCode looks for them. The last one of a name counts. */
export async function readSkills(location: AgentLocation, dataDirectory: string): Promise<SkillInfo[]> {
  const skills = new Map<string, SkillInfo>()
  for (const folder of [join(dataDirectory, 'skills'), ...(await skillFolders(location))]) {
    for (const definition of await readDefinitions(folder, 'SKILL.md')) {
      const skill = toSkill(definition)
      skills.set(skill.id, skill)
    }
  }
  return [...skills.values()]
}

async function skillFolders(location: AgentLocation): Promise<string[]> {
  const named = (await readConfigDocuments(location)).flatMap((document) => document.skills ?? [])
  return [
    ...sharedSkillFolders(location),
    ...configDirectories(location).map((folder) => join(folder, 'skills')),
    ...named.filter((path) => !/^https?:/.test(path)).map((path) => resolveFolder(path, projectFolders(location)[0]!)),
  ]
}

function resolveFolder(path: string, root: string): string {
  if (path.startsWith('~/')) return join(homedir(), path.slice(2))
  return isAbsolute(path) ? path : join(root, path)
}

function toSkill({ name: file, path, fields, text }: Definition): SkillInfo {
  const name = typeof fields.name === 'string' && fields.name ? fields.name : file.split('/').at(-2)!
  return {
    id: name,
    name,
    ...(typeof fields.description === 'string' ? { description: fields.description } : {}),
    ...(fields['disable-model-invocation'] === true ? { autoinvoke: false } : {}),
    path,
    content: text,
  }
}
