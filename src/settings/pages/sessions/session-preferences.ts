/*
 * Describes the groups of session settings as data, with translation keys for the texts and extra
 * words for the search. 'switch' rows name the setting they change; 'own' rows carry only an id,
 * and the component that shows the card supplies the control for it. Some rows add a check that
 * decides whether they are offered. The list at the end is what the search items of the sessions
 * page are made from.
 */
import { notInEditor, notOnPhone, type PreferenceSection } from '../../../kit/preferences/preference'

/**
 * All rows are 'own', so none names a setting here. Each id must stay equal to the settingsItem of
 * the row component that shows it, as in SessionWarmingRow with 'sessions.warming'.
 */
export const defaultsSection: PreferenceSection = {
  title: 'settings.morvalen.defaults.title',
  rows: [
    {
      id: 'sessions.default-model',
      control: 'own',
      label: 'settings.morvalen.defaults.field.defaultModel',
      keywords: 'default llm provider new sessions',
    },
    {
      id: 'sessions.default-thinking',
      control: 'own',
      label: 'settings.morvalen.defaults.field.defaultThinking',
      keywords: 'default effort reasoning variant',
    },
    {
      id: 'sessions.default-agent',
      control: 'own',
      label: 'settings.morvalen.defaults.field.defaultAgent',
      keywords: 'default build plan mode',
    },
    {
      id: 'sessions.permission-default',
      control: 'own',
      label: 'settings.sessions.permissions.defaultMode',
      description: 'settings.sessions.permissions.defaultModeInfo',
      keywords: 'auto accept approve allow ask yolo safety',
    },
    {
      id: 'sessions.warming',
      control: 'own',
      label: 'settings.morvalen.defaults.field.sessionWarming',
      description: 'settings.morvalen.defaults.field.sessionWarmingInfo',
      keywords: 'prompt cache keep alive warm faster',
    },
  ],
}

/**
 * Both rows need a control supplied by id; a plain switch could not hold the choice of a model.
 */
export const helperModelsSection: PreferenceSection = {
  title: 'settings.layout.sessions.helperModels.title',
  rows: [
    {
      id: 'sessions.small-model',
      control: 'own',
      label: 'settings.morvalen.defaults.smallModel.useDefault',
      description: 'settings.morvalen.defaults.smallModel.description',
      keywords: 'background titles recap commit cheap fast',
    },
    {
      id: 'sessions.walkthrough-model',
      control: 'own',
      label: 'settings.morvalen.defaults.walkthroughModel.title',
      description: 'settings.morvalen.defaults.walkthroughModel.description',
      keywords: 'tour explain changes review',
    },
  ],
}

/**
 * The rows are switches tied directly to a setting, so they need no component. notInEditor is
 * passed as a function and not called here: the answer is worked out when a row is asked for, not
 * when this module loads.
 */
export const sidebarSection: PreferenceSection = {
  title: 'settings.layout.sessions.sidebar.title',
  rows: [
    {
      id: 'sessions.show-chats',
      control: 'switch',
      setting: 'sidebarShowChatsSection',
      isOffered: notInEditor,
      label: 'settings.morvalen.defaults.field.showChats',
      keywords: 'section without project',
    },
    {
      id: 'sessions.work-enabled',
      control: 'switch',
      setting: 'sessionWorkEnabled',
      label: 'settings.morvalen.sessionWork.field.enabled',
      description: 'settings.morvalen.sessionWork.info',
      keywords: 'in progress mark done track',
    },
    {
      id: 'sessions.deletion-dialog',
      control: 'switch',
      setting: 'showDeletionDialog',
      label: 'settings.morvalen.defaults.field.showDeletionDialog',
      keywords: 'confirm confirmation archive',
    },
  ],
}

/**
 * A section of its own for a single switch, which is not offered everywhere.
 */
export const worktreesSection: PreferenceSection = {
  title: 'settings.layout.sessions.worktrees.title',
  rows: [
    {
      id: 'sessions.merged-worktrees',
      control: 'switch',
      setting: 'mergedWorktreeCleanupEnabled',
      label: 'settings.morvalen.defaults.field.mergedWorktreeCleanup',
      description: 'settings.morvalen.defaults.field.mergedWorktreeCleanupInfo',
      keywords: 'pull request merged branch remove delete cleanup',
      // Both checks must pass. The arrow function joins them and puts them off until someone asks;
      // calling them here directly would fix the answer at load time.
      isOffered: () => notOnPhone() && notInEditor(),
    },
  ],
}

/**
 * The four ids are the keys of the map in RetentionCard, which repeats them as settingsItem. A
 * renamed id has to change in all of these places, or the row loses its control. The description
 * belongs to the card as a whole, not to a row.
 */
export const retentionSection: PreferenceSection = {
  title: 'settings.morvalen.sessionRetention.title',
  description: 'settings.morvalen.sessionRetention.whatStays',
  rows: [
    {
      id: 'sessions.retention-action',
      control: 'own',
      label: 'settings.morvalen.sessionRetention.field.whenSessionsExpire',
      keywords: 'old sessions expire archive delete retention',
    },
    {
      id: 'sessions.retention-period',
      control: 'own',
      label: 'settings.morvalen.sessionRetention.field.retentionPeriod',
      keywords: 'old sessions age expire retention period reset',
    },
    {
      id: 'sessions.retention-run',
      control: 'own',
      label: 'settings.morvalen.sessionRetention.manualCleanup.title',
      keywords: 'old sessions cleanup delete archive all',
    },
    {
      id: 'sessions.auto-cleanup',
      control: 'own',
      label: 'settings.morvalen.sessionRetention.field.enableAutoCleanup',
      keywords: 'old sessions automatic cleanup auto delete retention',
    },
  ],
}

/**
 * The search items are built from this list, so a new section has to be added here to be found.
 */
export const sessionSections = [defaultsSection, helperModelsSection, sidebarSection, worktreesSection, retentionSection]
