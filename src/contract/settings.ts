import { z } from 'zod'

// The settings record: one flat object per server, the same for every window and device. This table says for each key
// what its value looks like, what a missing one reads as, and who keeps it. Its order is the order in which keys are
// read and applied. A key that does not stand here is kept by the server but never saved by the application.

export type SettingKind =
  /** Saved by the control or store that changes it. */
  | 'shared'
  /** Shared too, but no control saves it: a watcher sends the bound store's value when it changes. */
  | 'auto'
  /** Belongs to one device and never leaves it; the first device to ask may find a value on the server. */
  | 'device'
  /** Made by the server when it answers; never saved. */
  | 'computed'

type Setting<Schema extends z.ZodType, Initial> = { kind: SettingKind; schema: Schema; initial: Initial; secret: boolean }

function ofKind(kind: SettingKind) {
  return <Schema extends z.ZodType, const Initial extends z.output<Schema> | undefined>(
    schema: Schema,
    initial: Initial,
  ): Setting<Schema, Initial> => ({ kind, schema, initial, secret: false })
}

const shared = ofKind('shared')
const auto = ofKind('auto')
const device = ofKind('device')
const computed = ofKind('computed')

/** Write-only: the server keeps a hash and never answers it. */
function secret<Schema extends z.ZodType>(schema: Schema): Setting<Schema, undefined> {
  return { kind: 'shared', schema, initial: undefined, secret: true }
}

// ---- forms of single values

/** A folder the user works in. `id` is made from the path (never trusted as stored), null states "none" on purpose. */
export const projectRecord = z.looseObject({
  id: z.string(),
  path: z.string(),
  label: z.string().optional(),
  icon: z.string().nullish(),
  iconImage: z.looseObject({ source: z.string(), updatedAt: z.number() }).nullish(),
  color: z.string().nullish(),
  iconBackground: z.string().nullish(),
  defaultAgent: z.string().optional(),
  defaultModel: z.string().optional(),
  defaultVariant: z.string().optional(),
  addedAt: z.number().optional(),
  lastOpenedAt: z.number().optional(),
  sidebarCollapsed: z.boolean().optional(),
})
export const draftStarter = z.object({ type: z.enum(['command', 'skill']), name: z.string() })
export type DraftStarter = z.output<typeof draftStarter>

export const skillCatalog = z.object({
  id: z.string().startsWith('custom:'),
  label: z.string(),
  source: z.string(),
  subpath: z.string().optional(),
  gitIdentityId: z.string().optional(),
})
export type SkillCatalog = z.output<typeof skillCatalog>

export const enterprisePolicy = z.object({
  organization: z.string().nullable(),
  /** The policy's file exists but can't be read. */
  unreadable: z.boolean(),
  opencodeBinary: z.string().nullable(),
  networkAccessBlocked: z.boolean(),
})
export type EnterprisePolicy = z.output<typeof enterprisePolicy>

type Limits = { min: number; max: number }
/** By schema. In the built pages these can't tell their limits themselves (scripts/vite/leave-out-json-schemas.mjs). */
const limits = new WeakMap<z.ZodType, Limits>()

function between(min: number, max: number, numbers: z.ZodNumber = z.number()): z.ZodNumber {
  const schema = numbers.min(min).max(max)
  limits.set(schema, { min, max })
  return schema
}

const flag = z.boolean()
const text = z.string()
const number = z.number()
const texts = z.array(text)
const textsByName = z.record(text, texts)
const modelRefs = z.array(z.object({ providerID: text, modelID: text }))
const noticeText = z.object({ title: text, message: text })
const builtInNotice = { title: '', message: '' }

/** Of the page once it is installed: systems cut longer names. */
export const longestAppName = 64

// ---- the table

export const settings = {
  // Projects and places
  projects: shared(z.array(projectRecord), []),
  activeProjectId: shared(text.nullable(), null),
  lastDirectory: shared(text, ''),
  homeDirectory: shared(text, ''),
  openInAppId: shared(text, ''),

  // Models and agents. A model in a text is "provider/model", split at the first "/"; "" is none.
  defaultModel: shared(text, ''),
  defaultVariant: shared(text, ''),
  defaultAgent: shared(text, ''),
  smallModelUseDefault: shared(flag, true),
  smallModelOverride: shared(text, ''),
  walkthroughModelOverride: shared(text, ''),
  favoriteModels: auto(modelRefs, []),
  recentModels: auto(modelRefs, []),
  hiddenModels: auto(modelRefs, []),
  collapsedModelProviders: auto(texts, []),
  favoriteAgents: auto(texts, []),
  customProviderIcons: auto(z.record(text, text), {}),
  permissionDefaultMode: shared(z.enum(['ask', 'safety', 'auto']), 'ask'),
  skillCatalogs: shared(z.array(skillCatalog), []),

  // Agent tools and behaviour
  agentControlToolEnabled: shared(flag, true),
  agentWebToolEnabled: shared(flag, true),
  agentNotifyToolEnabled: shared(flag, true),
  agentRenderToolEnabled: shared(flag, true),
  agentKnowledgeToolEnabled: shared(flag, true),
  agentMemoryToolEnabled: shared(flag, true),
  agentToolsCodeMode: shared(flag, false),
  browserProvider: shared(text, 'builtin'),
  responseStyleEnabled: shared(flag, false),
  responseStylePreset: shared(z.enum(['concise', 'explanatory', 'step-by-step', 'custom']), 'concise'),
  responseStyleCustomInstructions: shared(text, ''),

  // OpenCode, stream, tunnel
  opencodeBinary: shared(text, ''),
  messageStreamTransport: shared(z.enum(['auto', 'ws', 'sse']), 'auto'),
  reportUsage: shared(flag, false),
  tunnelProvider: shared(text, 'cloudflare'),
  tunnelMode: shared(z.enum(['quick', 'managed-local', 'managed-remote']), 'quick'),
  tunnelBootstrapTtlMs: shared(number.nullable(), 1_800_000),
  tunnelSessionTtlMs: shared(number, 28_800_000),
  managedLocalTunnelConfigPath: shared(text.nullable(), null),
  managedRemoteTunnelPresets: shared(z.array(z.object({ id: text, name: text, hostname: text })), []),

  // Theme and appearance
  themeId: shared(text, 'morvalen-light'),
  lightThemeId: shared(text, 'morvalen-light'),
  darkThemeId: shared(text, 'morvalen-dark'),
  themeVariant: shared(z.enum(['light', 'dark']), 'light'),
  useSystemTheme: shared(flag, true),
  /** Shown with at most 64 characters; longer ones are cut where they are used. */
  pwaAppName: shared(text, ''),
  mobileKeyboardMode: shared(z.enum(['native', 'resize-content']), 'resize-content'),
  timeFormatPreference: auto(z.enum(['auto', '12h', '24h']), 'auto'),
  weekStart: auto(z.enum(['auto', 'monday', 'sunday', 'saturday']), 'auto'),
  uiFont: auto(text, 'system'),
  monoFont: auto(text, 'system-mono'),
  customUiFont: auto(text, ''),
  customMonoFont: auto(text, ''),
  animatedActivityIndicators: auto(flag, false),
  // With other sizes nobody could find the way back to the settings.
  fontSize: device(between(50, 200), 100),
  padding: device(between(50, 200), 100),
  editorFontSize: device(between(8, 32), 13),
  terminalFontSize: device(between(8, 32), 14),
  alwaysShowScrollbars: device(flag, false),
  wideChatLayoutEnabled: device(flag, false),
  layoutAnimations: device(flag, true),
  inputBarOffset: device(between(0, 200), 0),
  pwaOrientation: device(z.enum(['system', 'portrait', 'landscape']), 'system'),
  desktopWindowControlsPosition: device(z.enum(['left', 'right']), 'right'),
  desktopWindowControlsStyle: device(z.enum(['caption', 'traffic-lights']), 'caption'),
  dockBadgeEnabled: device(flag, true),
  shortcutOverrides: shared(z.record(text, text), {}),

  // Files, terminal, git, panels
  directoryShowHidden: shared(flag, true),
  filesViewShowGitignored: shared(flag, false),
  defaultFileViewerPreview: shared(flag, true),
  fileEditorKeymap: auto(z.enum(['default', 'vim']), 'default'),
  fileEditorVimMappings: auto(text, ''),
  fileTreeSide: auto(z.enum(['left', 'right']), 'left'),
  autoSaveEnabled: auto(flag, true),
  confirmFileTreeMove: auto(flag, true),
  terminalShell: auto(text, 'auto'),
  terminalLoginShells: auto(texts, []),
  terminalQuickKeys: auto(flag, true),
  sessionTabsEnabled: auto(flag, true),
  openLinksInBrowserPanel: auto(flag, true),
  openTrackerLinksOnBoard: auto(flag, true),
  gitmojiEnabled: shared(flag, false),
  gitChangesViewMode: shared(z.enum(['flat', 'tree']), 'flat'),
  defaultGitIdentityId: shared(text, ''),
  diffHideWhitespace: auto(flag, false),
  mergedWorktreeCleanupEnabled: auto(flag, false),

  // Chat
  followUpBehavior: shared(z.enum(['queue', 'steer']), 'queue'),
  enterToSend: shared(flag, true),
  enterToSendConfigured: shared(flag, false),
  inputSpellcheckEnabled: shared(flag, true),
  inputHistoryScope: shared(z.enum(['global', 'session']), 'global'),
  inputHistoryLimit: shared(between(10, 1000, z.int()), 100),
  /** Missing: the built-in starters. */
  draftStarters: shared(z.array(draftStarter), undefined),
  draftStartersCraftGoalAdded: shared(flag, false),
  draftStartersScheduleTaskAdded: shared(flag, false),
  draftStartersVisible: shared(flag, true),
  sidebarShowChatsSection: shared(flag, true),
  largeTextPasteBehavior: auto(z.enum(['attach', 'inline', 'ask', 'inline-double-paste']), 'ask'),
  persistDraftMessages: auto(flag, true),
  allowPromptingSubagentSessions: auto(flag, false),
  showReasoningTraces: auto(flag, true),
  collapsibleThinkingBlocks: auto(flag, true),
  collapsibleUserMessages: auto(flag, true),
  showTurnChangedFiles: auto(flag, true),
  toolFileIcons: auto(flag, true),
  groupTurnActivity: auto(flag, true),
  expandThinkingWhileStreaming: auto(flag, true),
  userMessageRenderingMode: auto(z.enum(['markdown', 'plain']), 'markdown'),
  activityRenderMode: auto(z.enum(['collapsed', 'summary']), 'collapsed'),
  codeBlockLineWrap: auto(flag, false),
  copyMessagesAsPlainText: auto(flag, false),
  tableCellWrap: auto(flag, true),
  mermaidRenderingMode: auto(z.enum(['svg', 'ascii']), 'svg'),
  toolJsonViewMode: auto(z.enum(['summary', 'formatted', 'raw']), 'summary'),
  promptNavigatorEnabled: auto(flag, true),
  readbackEnabled: auto(flag, false),
  readbackModel: auto(text, ''),
  readbackContextMode: auto(z.enum(['conversation', 'user-only', 'prompt-only']), 'conversation'),
  readbackTurnLimit: auto(between(1, 6, z.int()), 2),
  readbackUserLimit: auto(between(1, 12, z.int()), 6),

  // Sessions, search, assistance, goals
  showDeletionDialog: auto(flag, true),
  sessionWorkEnabled: auto(flag, true),
  autoDeleteEnabled: auto(flag, false),
  sessionRetentionOnlyArchived: auto(flag, false),
  autoDeleteAfterDays: auto(z.int().min(1), 30),
  sessionRetentionAction: auto(z.enum(['archive', 'delete']), 'archive'),
  messageSearchEnabled: auto(flag, true),
  messageSearchReasoning: auto(flag, false),
  sessionRecapEnabled: auto(flag, true),
  sessionSuggestionEnabled: auto(flag, true),
  sessionReviewOfferEnabled: auto(flag, false),
  sessionGoalEnabled: auto(flag, true),
  sessionGoalChecker: auto(z.enum(['small-model', 'classifier']), 'small-model'),
  sessionGoalMaxTurns: auto(between(1, 500, z.int()), 50),
  sessionGoalDefaultBudgetEnabled: auto(flag, false),
  sessionGoalDefaultBudget: auto(between(1000, 100_000_000, z.int()), 200_000),

  // Notifications. The desktop and phone shells begin with native ones switched on.
  nativeNotificationsEnabled: device(flag, false),
  notificationMode: device(z.enum(['always', 'hidden-only']), 'hidden-only'),
  notifyOnCompletion: auto(flag, true),
  notifyOnError: auto(flag, true),
  notifyOnQuestion: auto(flag, true),
  notifyOnSubtasks: auto(flag, false),
  notificationTemplates: auto(z.object({ completion: noticeText, error: noticeText, question: noticeText, subtask: noticeText }), {
    completion: builtInNotice,
    error: builtInNotice,
    question: builtInNotice,
    subtask: builtInNotice,
  }),

  // Voice. An empty model id is the first model of its catalogue.
  dictationEnabled: shared(flag, true),
  sttProvider: shared(z.enum(['local', 'openai-compatible']), 'local'),
  sttServerUrl: shared(text, ''),
  sttModel: shared(text, ''),
  sttLocalModel: shared(text, ''),
  sttLanguage: shared(text, ''),
  voiceProvider: shared(z.enum(['browser', 'openai', 'openai-compatible', 'say', 'local']), 'browser'),
  speechRate: shared(between(0.5, 2), 1),
  speechPitch: shared(between(0, 2), 1),
  speechVolume: shared(between(0, 1), 1),
  browserVoice: shared(text, ''),
  openaiCompatibleUrl: shared(text, ''),
  openaiCompatibleVoice: shared(text, ''),
  openaiCompatibleTtsModel: shared(text, ''),
  openaiVoice: shared(text, 'nova'),
  sayVoice: shared(text, 'Samantha'),
  localTtsModelId: shared(text, ''),
  localTtsVoiceId: shared(number, 0),
  ttsInputMode: shared(z.enum(['cleaned', 'raw', 'summarized']), 'cleaned'),
  ttsChunkedMode: shared(flag, true),
  ttsFollowTextLanguage: shared(flag, true),
  showMessageTTSButtons: shared(flag, false),

  // Usage
  usageDisplayMode: shared(z.enum(['usage', 'remaining']), 'usage'),
  /** Missing: all providers. An empty list stays empty. */
  usageDropdownProviders: shared(texts, undefined),
  usageSelectedModels: shared(textsByName, {}),

  // Desktop shell
  desktopLanAccessEnabled: shared(flag, false),
  desktopClientMode: shared(flag, false),
  /** "" removes it. Where there is one, it has to come along as `presentUiPassword`, which is never kept. */
  desktopUiPassword: secret(text),
  desktopMacMenuBarEnabled: shared(flag, true),
  desktopLinuxNativeFrame: shared(flag, false),

  // Computed
  hasDesktopUiPassword: computed(flag, false),
  /** The server was started with one, and takes none from the settings. */
  isDesktopUiPasswordFixed: computed(flag, false),
  desktopLanAccessActive: computed(flag, false),
  desktopLanAccessBlockedReason: computed(z.enum(['missing-password', 'enterprise-mode', 'bind-failed']).nullable(), null),
  isolatedSpacesEnabled: computed(flag, false),
  routingFeatureAvailable: computed(flag, false),
  enterprisePolicy: computed(enterprisePolicy.nullable(), null),
}

// ---- reading a record

type Table = typeof settings
export type SettingKey = keyof Table
export type SettingValue<Key extends SettingKey> = z.output<Table[Key]['schema']>
export type SettingsRecord = { [Key in SettingKey]?: SettingValue<Key> }

export const settingKeys = Object.keys(settings) as SettingKey[]

export function isSettingKey(key: string): key is SettingKey {
  return Object.hasOwn(settings, key)
}

/** The least and the greatest value of a setting that is a number. */
export function limitsOf(key: SettingKey): Limits {
  return limits.get(settings[key].schema) ?? { min: -Infinity, max: Infinity }
}

/** Whether the value has the form of its key. */
export function isSettingValue<Key extends SettingKey>(key: Key, value: unknown): value is SettingValue<Key> {
  return settings[key].schema.safeParse(value).success
}

/** The value in the form of its key, else undefined. A list loses its malformed entries, not all the others with them. */
export function parseSetting<Key extends SettingKey>(key: Key, value: unknown): SettingValue<Key> | undefined {
  if (isSettingValue(key, value)) return value
  if (!Array.isArray(value)) return undefined
  const entries: unknown = value.filter((entry) => isSettingValue(key, [entry]))
  return isSettingValue(key, entries) ? entries : undefined
}

/** The value with this key; its default when the record has none. */
export function readSetting<Key extends SettingKey>(
  record: Readonly<Record<string, unknown>> | null | undefined,
  key: Key,
): SettingValue<Key> | (undefined extends Table[Key]['initial'] ? undefined : never) {
  const value = parseSetting(key, record?.[key])
  return value === undefined ? (settings[key].initial as SettingValue<Key>) : value
}
