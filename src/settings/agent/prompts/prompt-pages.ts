import type { MagicPromptId } from '../../../config/magic-prompts'
import type { TranslationKey } from '../../../i18n/translate'

type NameWith<Part extends string, Id = MagicPromptId> = Id extends `${infer Name}.${Part}` ? Name : never

/** Each has a text that is shown as the user's message, and instructions that aren't. */
type PromptName = NameWith<'visible'> & NameWith<'instructions'>

export type MagicPromptPageDefinition = {
  id: PromptName
  titleKey: TranslationKey
  /** What sends it. Left out: a button of the git panel. */
  command?: string
  blocks: readonly MagicPromptId[]
}

function page(id: PromptName, titleKey: TranslationKey, command?: string): MagicPromptPageDefinition {
  return { id, titleKey, command, blocks: [`${id}.visible`, `${id}.instructions`] }
}

/** The texts that something in the application sends. */
export const magicPromptPages: readonly MagicPromptPageDefinition[] = [
  page('git.commit.generate', 'settings.magicPrompts.sidebar.item.gitCommitGenerate'),
  page('git.conflict.resolve', 'settings.magicPrompts.sidebar.item.gitConflictResolve'),
  page('git.integrate.cherrypick.resolve', 'settings.magicPrompts.sidebar.item.gitCherrypickConflictResolve'),
  page('session.explore', 'settings.magicPrompts.sidebar.item.sessionExplore', '/explore'),
  page('session.summary', 'settings.magicPrompts.sidebar.item.sessionSummary', '/summary'),
  page('session.review', 'settings.magicPrompts.sidebar.item.sessionWorkspaceReview', '/workspace-review'),
  page('session.plan', 'settings.magicPrompts.sidebar.item.sessionFeaturePlan', '/plan-feature'),
  page('session.craftGoal', 'settings.magicPrompts.sidebar.item.sessionCraftGoal', '/craft-goal'),
  page('session.scheduleTask', 'settings.magicPrompts.sidebar.item.sessionScheduleTask', '/schedule-task'),
  page('session.catchup', 'settings.magicPrompts.sidebar.item.sessionCatchUp', '/catch-up'),
  page('session.debug', 'settings.magicPrompts.sidebar.item.sessionDebug', '/debug'),
  page('session.weigh', 'settings.magicPrompts.sidebar.item.sessionWeigh', '/weigh'),
]

export function findMagicPromptPage(id: string): MagicPromptPageDefinition {
  return magicPromptPages.find((one) => one.id === id) ?? magicPromptPages[0]!
}

/** A visible prompt is the user's message, so it can't be empty. */
export function isVisiblePrompt(id: MagicPromptId): boolean {
  return id.endsWith('.visible')
}

/** Some get more behind them than their text says. */
const whatFollows: Partial<Record<MagicPromptId, TranslationKey>> = {
  'git.commit.generate.instructions': 'settings.magicPrompts.page.instructions.beforeDiffs',
  'git.conflict.resolve.instructions': 'settings.magicPrompts.page.instructions.beforeConflict',
  'git.integrate.cherrypick.resolve.instructions': 'settings.magicPrompts.page.instructions.beforeConflict',
}

export function describePrompt(id: MagicPromptId): TranslationKey {
  const part = isVisiblePrompt(id) ? 'visible' : 'instructions'
  return whatFollows[id] ?? `settings.magicPrompts.page.${part}.description`
}
