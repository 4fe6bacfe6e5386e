import { type SettingKey, settings, type SettingsRecord, type SettingValue } from '../../contract/settings'
import { isDesktopShell, isPhoneShell } from '../../runtime/platform'

/** The keys of the settings record that the interface store holds under the same names. */
export const uiSettingKeys = [
  // Models and agents
  'favoriteModels',
  'recentModels',
  'hiddenModels',
  'collapsedModelProviders',
  'favoriteAgents',
  'customProviderIcons',
  'permissionDefaultMode',
  'agentControlToolEnabled',
  'agentWebToolEnabled',
  'agentNotifyToolEnabled',
  'agentRenderToolEnabled',
  'agentKnowledgeToolEnabled',
  'agentMemoryToolEnabled',
  'agentToolsCodeMode',
  'browserProvider',
  'reportUsage',
  // Appearance
  'mobileKeyboardMode',
  'timeFormatPreference',
  'weekStart',
  'uiFont',
  'monoFont',
  'customUiFont',
  'customMonoFont',
  'fontSize',
  'padding',
  'editorFontSize',
  'terminalFontSize',
  'alwaysShowScrollbars',
  'wideChatLayoutEnabled',
  'layoutAnimations',
  'inputBarOffset',
  'pwaAppName',
  'pwaOrientation',
  'desktopWindowControlsPosition',
  'desktopWindowControlsStyle',
  'dockBadgeEnabled',
  'shortcutOverrides',
  // Files, terminal, git, panels
  'fileEditorKeymap',
  'fileEditorVimMappings',
  'fileTreeSide',
  'autoSaveEnabled',
  'confirmFileTreeMove',
  'terminalShell',
  'terminalLoginShells',
  'terminalQuickKeys',
  'sessionTabsEnabled',
  'openLinksInBrowserPanel',
  'openTrackerLinksOnBoard',
  'gitChangesViewMode',
  'diffHideWhitespace',
  'mergedWorktreeCleanupEnabled',
  // Chat
  'enterToSend',
  'enterToSendConfigured',
  'inputSpellcheckEnabled',
  'draftStarters',
  'draftStartersVisible',
  'largeTextPasteBehavior',
  'persistDraftMessages',
  'allowPromptingSubagentSessions',
  'showReasoningTraces',
  'collapsibleThinkingBlocks',
  'collapsibleUserMessages',
  'showTurnChangedFiles',
  'toolFileIcons',
  'groupTurnActivity',
  'expandThinkingWhileStreaming',
  'userMessageRenderingMode',
  'activityRenderMode',
  'codeBlockLineWrap',
  'copyMessagesAsPlainText',
  'tableCellWrap',
  'mermaidRenderingMode',
  'toolJsonViewMode',
  'promptNavigatorEnabled',
  'readbackEnabled',
  'readbackModel',
  'readbackContextMode',
  'readbackTurnLimit',
  'readbackUserLimit',
  // Sessions
  'showDeletionDialog',
  'sessionWorkEnabled',
  'autoDeleteEnabled',
  'sessionRetentionOnlyArchived',
  'autoDeleteAfterDays',
  'sessionRetentionAction',
  'messageSearchEnabled',
  'messageSearchReasoning',
  'sessionRecapEnabled',
  'sessionSuggestionEnabled',
  'sessionReviewOfferEnabled',
  'sessionGoalEnabled',
  'sessionGoalChecker',
  'sessionGoalMaxTurns',
  'sessionGoalDefaultBudgetEnabled',
  'sessionGoalDefaultBudget',
  // Notifications
  'nativeNotificationsEnabled',
  'notificationMode',
  'notifyOnCompletion',
  'notifyOnError',
  'notifyOnQuestion',
  'notifyOnSubtasks',
  'notificationTemplates',
  // Told by the server
  'isolatedSpacesEnabled',
  'routingFeatureAvailable',
] as const

export type UISettingKey = (typeof uiSettingKeys)[number]

/**
 * What agents of a server may do, what is cleared up there, and which services it sends texts and recordings to. It holds for that server
 * alone: a window takes it along neither to another one nor to its next start, and a server that says nothing of it has the initial values.
 */
const keysOfOneServer: readonly SettingKey[] = [
  'permissionDefaultMode',
  'autoDeleteEnabled',
  'sessionRetentionOnlyArchived',
  'autoDeleteAfterDays',
  'sessionRetentionAction',
  'mergedWorktreeCleanupEnabled',
  'terminalShell',
  'terminalLoginShells',
  'reportUsage',
  'browserProvider',
  'agentControlToolEnabled',
  'agentWebToolEnabled',
  'agentNotifyToolEnabled',
  'agentRenderToolEnabled',
  'agentKnowledgeToolEnabled',
  'agentMemoryToolEnabled',
  'agentToolsCodeMode',
  'readbackModel',
  'sttProvider',
  'sttServerUrl',
  'sttModel',
  'sttLocalModel',
  'sttLanguage',
  'voiceProvider',
  'openaiCompatibleUrl',
  'openaiCompatibleVoice',
  'openaiCompatibleTtsModel',
  'openaiVoice',
  'sayVoice',
  'localTtsModelId',
  'localTtsVoiceId',
]

export const initialSettingsOfServer: SettingsRecord = Object.fromEntries(keysOfOneServer.map((key) => [key, settings[key].initial]))

/** `draftStarters` alone may be missing: then the built-in ones show. */
export type UISettings = { [Key in Exclude<UISettingKey, 'draftStarters'>]: SettingValue<Key> } & {
  draftStarters: SettingValue<'draftStarters'> | undefined
}

export function initialUISettings(): UISettings {
  const initial = Object.fromEntries(uiSettingKeys.map((key) => [key, settings[key].initial])) as UISettings
  return { ...initial, nativeNotificationsEnabled: isDesktopShell() || isPhoneShell() }
}
