/*
 * Keeps skills and commands from taking each other's names: the exported checks resolve quietly
 * when a name is free and throw a 409 with the code `name-taken` when it isn't. Both look at the
 * files on disk and at what OpenCode reports.
 */
import type { CommandInfo } from '@opencode/client'
import { HttpFailure } from '../../http/failure'
import { readOpenCodeData } from '../../opencode/ask-opencode'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import { commandKind, findDefinitions } from '../definitions/definitions'
import type { ConfigTarget } from '../places'
import { listSkillFiles, readUsedSkills } from './skill-files'

// Skills are called as commands are, by a slash and their name: of two with one name, one could never be called.

export async function refuseNameOfSkill(openCode: OpenCodeLink, target: ConfigTarget, name: string): Promise<void> {
  if (await isSkill(openCode, target, name))
    throw new HttpFailure(409, `There is a skill "${name}" already, which is called the same way.`, {
      code: 'name-taken',
      name,
    })
}

export async function refuseNameOfCommand(openCode: OpenCodeLink, target: ConfigTarget, name: string): Promise<void> {
  // A definition file settles it. Without one, a name that OpenCode lists counts as a command only
  // if no skill bears it, so a built-in `review` is refused and a listed skill `lint` is not.
  const isDefined = (await findDefinitions(commandKind, target.places, name)).length > 0
  // OpenCode may list skills among its commands.
  if (!isDefined && ((await isSkill(openCode, target, name)) || !(await isListedCommand(openCode, target, name)))) return
  throw new HttpFailure(409, `There is a command "${name}" already, which is called the same way.`, { code: 'name-taken', name })
}

async function isSkill(openCode: OpenCodeLink, { directory, places }: ConfigTarget, name: string): Promise<boolean> {
  const [files, used] = await Promise.all([listSkillFiles(places), readUsedSkills(openCode, directory)])
  return [...files, ...(used ?? [])].some((skill) => skill.name === name)
}

async function isListedCommand(openCode: OpenCodeLink, { directory }: ConfigTarget, name: string): Promise<boolean> {
  // While OpenCode can't be asked, the list counts as empty and the files alone decide.
  const commands = await readOpenCodeData<CommandInfo[]>(openCode, '/api/command', directory).catch(() => [])
  return commands.some((command) => command.name === name)
}
