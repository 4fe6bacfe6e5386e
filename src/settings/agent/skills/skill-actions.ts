import type { SkillRecord } from '../../../config/catalogues/skill-records'
import { type SkillDraft, selectSkillsForDirectory, useSkillsStore } from '../../../config/catalogues/skills-store'
import type { Translate } from '../../../i18n/translate'
import { draftName, keepDraft } from '../kit/editing/drafts'
import { nameItemCopy, nameNewItem, toItemName } from '../kit/item-names'

keepDraft(useSkillsStore, 'skillDraft')

function listSkillNames(directory: string | null): string[] {
  return selectSkillsForDirectory(useSkillsStore.getState(), directory).map(({ name }) => name)
}

export const toSkillName = (typed: string) => toItemName(typed).toLowerCase()

/** Why a skill can't be called this, if so. The name is also that of its folder. */
export function findNameProblem(name: string, directory: string | null, t: Translate): string | null {
  if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(name)) return t('settings.skills.page.toast.nameInvalid')
  return listSkillNames(directory).includes(name) ? t('settings.item.nameTaken', { name }) : null
}

/** Goes on with the one that is begun, if there is one. */
export function beginSkill(directory: string | null): void {
  const { skillDraft, setSkillDraft, setSelectedSkill } = useSkillsStore.getState()
  if (!skillDraft) setSkillDraft({ name: nameNewItem('new-skill', listSkillNames(directory)), scope: 'user', source: 'opencode' })
  setSelectedSkill(draftName)
}

/** A copy has the text and the files of the skill. Fails with a text for the user. */
export async function copySkill({ name, scope, source }: SkillRecord, directory: string | null): Promise<void> {
  const { getSkillDetail, setSkillDraft, setSelectedSkill } = useSkillsStore.getState()
  const { description, instructions, disableModelInvocation } = (await getSkillDetail(name, directory)).sources.md
  const draft: Partial<SkillDraft> = {
    name: nameItemCopy(name, listSkillNames(directory)),
    scope,
    projectPath: directory ?? undefined,
    source,
    description,
    instructions,
    disableModelInvocation,
    copyOf: { name, directory },
  }
  setSkillDraft(draft)
  setSelectedSkill(draftName)
}
