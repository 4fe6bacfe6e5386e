/*
 * Turns a skill as the server lists it into a flat record, filling in what the listing leaves out
 * and deriving the group from the path.
 */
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
  isForbidden?: boolean
}

export function toSkillRecord({ name, path, scope, source, sources, renamable, isForbidden }: ListedSkill): SkillRecord {
  return {
    name,
    path,
    scope: scope ?? 'user',
    source: source ?? 'opencode',
    description: sources?.md?.description ?? '',
    group: skillGroupFromPath(path),
    renamable: renamable === true,
    ...(isForbidden && { isForbidden }),
  }
}

export function skillGroupFromPath(path: string): string | undefined {
  // A SKILL.md in skills/tools/lint gives tools, one in skills/lint gives undefined.
  return groupFromPath(path, 'skills', 1)
}
