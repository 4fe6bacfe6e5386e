/*
 * Holds the chosen project tab and describes the sections, cards and switches of the project
 * settings as data. The components take ids and text keys from here, and `listProjectItems` turns
 * the same data into `SettingsItem`s. Items of cards and switches carry a `prepare` that selects
 * their tab.
 */
import { create } from 'zustand'
import { hasLayoutDialog } from '../../shell/layout-views'
import type { SettingsItem } from '../../shell/settings-pages'
import { itemsOf, type PreferenceSection } from '../../kit/preferences/preference'

/**
 * The tab switch keeps this order. Each value is also the end of a text key, such as
 * `settings.projects.tab.actions`, so a new one needs a text as well as its content in
 * `ProjectTabContent`.
 */
export const projectTabs = ['general', 'actions', 'worktrees', 'variables'] as const
export type ProjectTab = (typeof projectTabs)[number]

type ProjectTabStore = { tab: ProjectTab; setTab(tab: ProjectTab): void }

/**
 * One tab for all projects, so it stays chosen when another project is shown. It lives in memory
 * only and starts at `general` after a reload.
 */
export const useProjectTabStore = create<ProjectTabStore>()((set) => ({ tab: 'general', setTab: (tab) => set({ tab }) }))

/** The dialog from which they are started. */
export const canRunActions = () => hasLayoutDialog('isProjectActionsDialogOpen')

/**
 * Titles and labels are text keys. `ProjectGeneral` supplies the controls under these ids and
 * repeats them as `settingsItem`, so an id must be changed in both places.
 */
export const lookSection: PreferenceSection = {
  title: 'settings.projects.look.title',
  rows: [
    { id: 'projects.name', control: 'own', label: 'sessions.sidebar.projectEdit.name', keywords: 'rename label title project' },
    { id: 'projects.color', control: 'own', label: 'sessions.sidebar.projectEdit.color', keywords: 'color project' },
    { id: 'projects.icon', control: 'own', label: 'sessions.sidebar.projectEdit.icon', keywords: 'symbol letter project' },
    { id: 'projects.image', control: 'own', label: 'sessions.sidebar.projectEdit.image', keywords: 'picture logo favicon upload project' },
  ],
}

/**
 * `ProjectGeneral` also passes this card a description of its own, made by `useDefaultsSummary`.
 */
export const defaultsSection: PreferenceSection = {
  title: 'settings.projects.page.section.chatDefaults',
  description: 'settings.projects.page.section.chatDefaultsDescription',
  rows: [
    {
      id: 'projects.default-model',
      control: 'own',
      label: 'settings.morvalen.defaults.field.defaultModel',
      keywords: 'llm provider project',
    },
    {
      id: 'projects.default-thinking',
      control: 'own',
      label: 'settings.morvalen.defaults.field.defaultThinking',
      keywords: 'effort reasoning variant project',
    },
    {
      id: 'projects.default-agent',
      control: 'own',
      label: 'settings.morvalen.defaults.field.defaultAgent',
      keywords: 'build plan mode project',
    },
  ],
}

/**
 * Its value is kept in the shared setup, while name, color and defaults go to the projects store.
 */
export const sharedSection: PreferenceSection = {
  title: 'settings.projects.shared.title',
  rows: [
    { id: 'projects.shared.plansDir', control: 'own', label: 'settings.projects.shared.plansDir', keywords: 'plans folder directory team' },
  ],
}

/** Cards of the other tabs, which have no rows of a fixed number. */
export const projectCards = {
  actions: {
    id: 'projects.actions',
    titleKey: 'settings.projects.actions.title',
    keywords: 'scripts run start build preview server shared trust team',
    isOffered: canRunActions,
  },
  worktrees: {
    id: 'projects.worktree',
    titleKey: 'settings.projects.worktrees.title',
    keywords: 'setup set-up scripts install bootstrap shared trust team hooks',
  },
  variables: {
    id: 'projects.environment',
    titleKey: 'settings.environment.project.title',
    keywords: 'env secrets tokens keys dotenv direnv command script',
  },
} as const

/** What holds for all commands of new worktrees. */
export const worktreeSwitches = {
  replace: { id: 'projects.worktree-replace', titleKey: 'settings.projects.worktrees.replace', keywords: 'replace append skip setup' },
  wait: { id: 'projects.worktree-wait', titleKey: 'settings.projects.worktrees.wait', keywords: 'setup block until finished' },
} as const

export function listProjectItems(): SettingsItem[] {
  // `getState` works outside components, where a hook couldn't be called.
  const { setTab } = useProjectTabStore.getState()
  // Spreading keeps `isOffered` on the actions card, the only one that has it. It is the function
  // itself, so the layout is asked when it is called and not when this list is made.
  return [
    ...itemsOf([lookSection, defaultsSection, sharedSection], () => setTab('general')),
    ...(['actions', 'worktrees', 'variables'] as const).map((tab) => ({ ...projectCards[tab], prepare: () => setTab(tab) })),
    ...Object.values(worktreeSwitches).map((item) => ({ ...item, prepare: () => setTab('worktrees') })),
  ]
}
