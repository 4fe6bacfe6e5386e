import type { ConfigScope, ListedSkill, SkillSource } from '../../contract/config'
import { groupFromPath } from './definition-path'

export type SkillRecord = {
  name: string
  /** Of its SKILL.md. */
  path: string
  scope: ConfigScope
  source: SkillSource
  description: string
  group?: string
  renamable: boolean
}

/** What the user set in OpenCode's configuration about the folders of other tools. */
export type ExternalSkillSwitches = { allDisabled: boolean; claudeDisabled: boolean }

export function toSkillRecord({ name, path, scope, source, sources, renamable }: ListedSkill): SkillRecord {
  return {
    name, path,
    scope: scope ?? 'user',
    source: source ?? 'opencode',
    description: sources?.md?.description ?? '',
    group: skillGroupFromPath(path),
    renamable: renamable === true,
  }
}

export function skillGroupFromPath(path: string): string | undefined {
  return groupFromPath(path, 'skills', 1)
}

/** Leaves out what the user does not want from other tools' folders, and all but one of each name. */
export function filterExternalSkills(skills: readonly SkillRecord[], switches: ExternalSkillSwitches | null): SkillRecord[] {
  if (!switches) return [...skills]
  const byName = new Map<string, SkillRecord>()
  for (const skill of skills) {
    const origin = skillOrigin(skill.path)
    if (origin !== 'opencode' && (switches.allDisabled || (origin === 'claude' && switches.claudeDisabled))) continue
    const known = byName.get(skill.name)
    if (!known || (origin === 'agents' && skillOrigin(known.path) === 'claude')) byName.set(skill.name, skill)
  }
  return [...byName.values()]
}

/** The tool whose folder the file lies in, whatever the server calls its source. */
function skillOrigin(path: string): SkillSource {
  const folders = path.replaceAll('\\', '/').split('/').slice(0, -1)
  if (folders.includes('.claude')) return 'claude'
  return folders.includes('.agents') ? 'agents' : 'opencode'
}
