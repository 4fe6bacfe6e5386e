/*
 * Describes the cards of the sessions page as plain data, with translation keys for the texts. A
 * 'switch' row names the setting it changes, while an 'own' row has only an id, under which the
 * page supplies the control.
 */
import type { PreferenceSection } from '../preferences/preference'

/**
 * These ids are also keys of the map that SessionsPage passes as "own". Renaming one on a single
 * side parts the row from its control.
 */
export const defaultsSection: PreferenceSection = {
  title: 'settings.morvalen.defaults.title',
  rows: [
    { id: 'sessions.default-model', control: 'own', label: 'settings.morvalen.defaults.field.defaultModel', keywords: 'llm provider new sessions' },
    { id: 'sessions.default-thinking', control: 'own', label: 'settings.morvalen.defaults.field.defaultThinking', keywords: 'effort reasoning variant' },
    { id: 'sessions.default-agent', control: 'own', label: 'settings.morvalen.defaults.field.defaultAgent', keywords: 'build plan mode' },
    {
      id: 'sessions.permission-default', control: 'own', label: 'settings.sessions.permissions.defaultMode',
      description: 'settings.sessions.permissions.defaultModeInfo', keywords: 'auto accept approve allow ask yolo safety',
    },
  ],
}

/**
 * One row here, yet its component shows a second one with the model picker once the automatic
 * choice is off.
 */
export const helperModelsSection: PreferenceSection = {
  title: 'settings.layout.sessions.helperModels.title',
  rows: [
    {
      id: 'sessions.small-model', control: 'own', label: 'settings.morvalen.defaults.smallModel.useDefault',
      description: 'settings.morvalen.defaults.smallModel.description', keywords: 'background titles recap commit cheap fast',
    },
  ],
}

/**
 * Each of these rows names its setting, so the page passes this section without any controls of
 * its own.
 */
export const sidebarSection: PreferenceSection = {
  title: 'settings.layout.sessions.sidebar.title',
  rows: [
    {
      id: 'sessions.show-chats', control: 'switch', setting: 'sidebarShowChatsSection',
      label: 'settings.morvalen.defaults.field.showChats', keywords: 'section without project',
    },
    {
      id: 'sessions.work-enabled', control: 'switch', setting: 'sessionWorkEnabled',
      label: 'settings.morvalen.sessionWork.field.enabled', description: 'settings.morvalen.sessionWork.info', keywords: 'in progress mark done track',
    },
    {
      id: 'sessions.deletion-dialog', control: 'switch', setting: 'showDeletionDialog',
      label: 'settings.morvalen.defaults.field.showDeletionDialog', keywords: 'confirm confirmation archive',
    },
  ],
}

/**
 * The same order as the cards on the page.
 */
export const sessionSections = [defaultsSection, helperModelsSection, sidebarSection]
