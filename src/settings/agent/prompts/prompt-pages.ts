/*
 * Defines which prompts have a settings page, in which group and order, and which texts each page
 * edits. The types derive the page names from the known prompt ids, so a page can't name a text
 * that doesn't exist. The functions below turn an id into its page, title and description, mostly
 * by looking at the id's ending.
 */
import type { MagicPromptId } from '../../../config/magic-prompts'
import type { TranslationKey } from '../../../i18n/translate'

type NameWith<Part extends string, Id = MagicPromptId> = Id extends `${infer Name}.${Part}` ? Name : never

/** Each has a text that is shown as the user's message, and instructions that aren't. */
type PromptName = NameWith<'visible'> & NameWith<'instructions'>

/** In this order. */
export const promptGroups = ['git', 'planning', 'sessions', 'memory'] as const

export type MagicPromptPageDefinition = {
  id: PromptName
  group: (typeof promptGroups)[number]
  titleKey: TranslationKey
  /** What sends it, for one that no button sends. */
  command?: string
  /**
   * Prompt ids, in the order in which the page shows them.
   */
  blocks: readonly MagicPromptId[]
}

const prefix = 'settings.magicPrompts.sidebar.item'

function page(group: MagicPromptPageDefinition['group'], id: PromptName, titleKey: TranslationKey, command?: string) {
  return { id, group, titleKey, command, blocks: [`${id}.visible`, `${id}.instructions`] } satisfies MagicPromptPageDefinition
}

/**
 * Made ahead of the list because its entry there adds a third block to the usual two.
 */
const fusion = page('sessions', 'session.fusion', `${prefix}.sessionFusion`)

/** The texts that something in the application sends. */
export const magicPromptPages: readonly MagicPromptPageDefinition[] = [
  page('git', 'git.commit.generate', `${prefix}.gitCommitGenerate`),
  page('git', 'git.pr.generate', `${prefix}.gitPrGenerate`),
  page('git', 'git.conflict.resolve', `${prefix}.gitConflictResolve`),
  page('git', 'git.integrate.cherrypick.resolve', `${prefix}.gitCherrypickConflictResolve`),
  page('planning', 'plan.todo', `${prefix}.planTodo`),
  page('planning', 'plan.improve', `${prefix}.planImprove`),
  page('planning', 'plan.implement', `${prefix}.planImplement`),
  page('sessions', 'session.explore', `${prefix}.sessionExplore`, '/explore'),
  page('sessions', 'session.summary', `${prefix}.sessionSummary`, '/summary'),
  page('sessions', 'session.review', `${prefix}.sessionWorkspaceReview`, '/workspace-review'),
  page('sessions', 'session.plan', `${prefix}.sessionFeaturePlan`, '/plan-feature'),
  page('sessions', 'session.craftGoal', `${prefix}.sessionCraftGoal`, '/craft-goal'),
  page('sessions', 'session.scheduleTask', `${prefix}.sessionScheduleTask`, '/schedule-task'),
  page('sessions', 'session.catchup', `${prefix}.sessionCatchUp`, '/catch-up'),
  page('sessions', 'session.debug', `${prefix}.sessionDebug`, '/debug'),
  page('sessions', 'session.weigh', `${prefix}.sessionWeigh`, '/weigh'),
  { ...fusion, blocks: [...fusion.blocks, 'session.fusion.codeInstructions'] },
  page('memory', 'memory.tidy', `${prefix}.memoryTidy`),
]

/**
 * Takes any string, since the selected id starts out empty. An unknown id leads to the first page,
 * `git.commit.generate`, so the order of the list also decides the default.
 */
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

export function titleOfPrompt(id: MagicPromptId): TranslationKey {
  // Has to come first: this id doesn't end in `.visible` and would get the same title as the other
  // instructions on its page.
  if (id === 'session.fusion.codeInstructions') return 'settings.magicPrompts.page.codeInstructions.title'
  return `settings.magicPrompts.page.${isVisiblePrompt(id) ? 'visible' : 'instructions'}.title`
}

export function describePrompt(id: MagicPromptId): TranslationKey {
  const part = isVisiblePrompt(id) ? 'visible' : 'instructions'
  return whatFollows[id] ?? `settings.magicPrompts.page.${part}.description`
}
