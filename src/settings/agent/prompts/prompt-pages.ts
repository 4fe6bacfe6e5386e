import type { MagicPromptId } from '../../../config/magic-prompts'
import type { TranslationKey } from '../../../i18n/translate'

export type MagicPromptPageDefinition = {
  id: string
  titleKey: TranslationKey
  /** What sends it. */
  command: string
  blocks: readonly MagicPromptId[]
}

type Group = { titleKey: TranslationKey; pages: readonly MagicPromptPageDefinition[] }

/** The texts that something in the application sends. */
export const magicPromptSidebarGroups: readonly Group[] = [
  {
    titleKey: 'settings.magicPrompts.sidebar.group.session',
    pages: [
      {
        id: 'session.explore', titleKey: 'settings.magicPrompts.sidebar.item.sessionExplore', command: '/explore',
        blocks: ['session.explore.visible', 'session.explore.instructions'],
      },
      {
        id: 'session.summary', titleKey: 'settings.magicPrompts.sidebar.item.sessionSummary', command: '/summary',
        blocks: ['session.summary.visible', 'session.summary.instructions'],
      },
      {
        id: 'session.review', titleKey: 'settings.magicPrompts.sidebar.item.sessionWorkspaceReview', command: '/workspace-review',
        blocks: ['session.review.visible', 'session.review.instructions'],
      },
      {
        id: 'session.plan', titleKey: 'settings.magicPrompts.sidebar.item.sessionFeaturePlan', command: '/plan-feature',
        blocks: ['session.plan.visible', 'session.plan.instructions'],
      },
      {
        id: 'session.craftGoal', titleKey: 'settings.magicPrompts.sidebar.item.sessionCraftGoal', command: '/craft-goal',
        blocks: ['session.craftGoal.visible', 'session.craftGoal.instructions'],
      },
      {
        id: 'session.scheduleTask', titleKey: 'settings.magicPrompts.sidebar.item.sessionScheduleTask', command: '/schedule-task',
        blocks: ['session.scheduleTask.visible', 'session.scheduleTask.instructions'],
      },
      {
        id: 'session.catchup', titleKey: 'settings.magicPrompts.sidebar.item.sessionCatchUp', command: '/catch-up',
        blocks: ['session.catchup.visible', 'session.catchup.instructions'],
      },
      {
        id: 'session.debug', titleKey: 'settings.magicPrompts.sidebar.item.sessionDebug', command: '/debug',
        blocks: ['session.debug.visible', 'session.debug.instructions'],
      },
      {
        id: 'session.weigh', titleKey: 'settings.magicPrompts.sidebar.item.sessionWeigh', command: '/weigh',
        blocks: ['session.weigh.visible', 'session.weigh.instructions'],
      },
    ],
  },
]

const pages = magicPromptSidebarGroups.flatMap((group) => group.pages)

export function findMagicPromptPage(id: string): MagicPromptPageDefinition {
  return pages.find((page) => page.id === id) ?? pages[0]!
}

/** It is the user's message, so it can't be empty. */
export function isVisiblePrompt(id: MagicPromptId): boolean {
  return id.endsWith('.visible')
}
