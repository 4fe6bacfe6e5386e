import { type CommandRecord, isBuiltInCommand } from '../../config/catalogues/commands-store'
import type { SkillRecord } from '../../config/catalogues/skill-records'
import type { Translate } from '../../i18n/translate'
import { isVSCodeWebView } from '../../runtime/platform'
import {
  type DraftPresetRef,
  draftPresetKey,
  draftPresets,
  draftStarterIcon,
  formatCommandLabel,
  getDraftPreset,
} from '../../shell/draft-presets'
import type { IconName } from '../../ui/icons/icon'

/** In place of a starter's id: where starters are dropped to be removed. */
export const trashId = 'trash'

export type StarterGroup = 'global' | 'project'

export type DraftStarterItem = {
  id: string
  ref: DraftPresetRef
  group: StarterGroup
  label: string
  icon: IconName
  submitText: string
  /** The starter stands in the project's own files, for everybody. */
  shared: boolean
}

export type PinnableStarter = { ref: DraftPresetRef; label: string; section: 'built-in' | 'command' | 'skill'; group: StarterGroup }

export type StarterCatalogue = {
  commands: readonly Pick<CommandRecord, 'name' | 'scope'>[]
  skills: readonly Pick<SkillRecord, 'name' | 'scope'>[]
  /** The draft is for a chat without a project. */
  isChat: boolean
  t: Translate
}

/** The folder of a chat is empty: there is nothing to explain or to review. */
const aboutProject = ['explore', 'catch-up', 'review']

/** An editor has neither goals nor scheduled tasks beside the chat. */
const neededRoom = ['craft-goal', 'schedule-task']

function isOffered(name: string, { isChat }: StarterCatalogue): boolean {
  return !(isChat && aboutProject.includes(name)) && !(isVSCodeWebView() && neededRoom.includes(name))
}

/** A command or skill that isn't there at the moment gives no chip, and stays in its list. */
export function toStarterItems(
  refs: readonly DraftPresetRef[],
  group: StarterGroup,
  catalogue: StarterCatalogue,
  shared = false,
): DraftStarterItem[] {
  const { commands, skills, t } = catalogue
  return refs.flatMap((ref): DraftStarterItem[] => {
    const { type, name } = ref
    const common = { id: `${group}:${draftPresetKey(ref)}`, ref, group, shared }
    const preset = type === 'command' ? getDraftPreset(name) : null
    if (preset && !isOffered(name, catalogue)) return []
    if (preset) return [{ ...common, label: t(preset.labelKey), icon: preset.icon, submitText: preset.command }]
    if (!(type === 'skill' ? skills : commands).some((known) => known.name === name)) return []
    const submitText = `${type === 'skill' ? '$' : '/'}${name}`
    return [{ ...common, label: formatCommandLabel(name), icon: draftStarterIcon(type) as IconName, submitText }]
  })
}

export function listPinnableStarters(catalogue: StarterCatalogue, present: readonly DraftPresetRef[]): PinnableStarter[] {
  const { commands, skills, t } = catalogue
  const fromCatalogue =
    (type: DraftPresetRef['type']) =>
    ({ name, scope }: { name: string; scope?: string }): PinnableStarter => {
      return { ref: { type, name }, label: formatCommandLabel(name), section: type, group: scope === 'project' ? 'project' : 'global' }
    }
  const presets = draftPresets
    .filter(({ name }) => isOffered(name, catalogue))
    .map(({ name, labelKey }): PinnableStarter => {
      return { ref: { type: 'command', name }, label: t(labelKey), section: 'built-in', group: 'global' }
    })
  const own = commands.filter((command) => !isBuiltInCommand(command) && !getDraftPreset(command.name))
  const taken = new Set(present.map(draftPresetKey))
  return [...presets, ...own.map(fromCatalogue('command')), ...skills.map(fromCatalogue('skill'))].filter(
    ({ ref }) => !taken.has(draftPresetKey(ref)),
  )
}
