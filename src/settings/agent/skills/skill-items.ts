/*
 * Offers one settings item, for creating a skill; its `prepare` begins the draft for the directory
 * that is current at that moment.
 */
import type { SettingsItem } from '../../../shell/settings-pages'
import { getSettingsDirectory } from '../kit/settings-directory'
import { beginSkill } from './skill-actions'

export function listSkillItems(): SettingsItem[] {
  return [
    {
      id: 'skills.name',
      titleKey: 'settings.skills.sidebar.actions.create',
      keywords: 'create add own custom instructions scripts ability',
      prepare: () => beginSkill(getSettingsDirectory()),
    },
  ]
}
