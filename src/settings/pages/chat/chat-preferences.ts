/*
 * Describes the chat settings as plain data: one table per tab, made of sections with rows. A row
 * joins an id and a kind of control with the setting it is bound to, text keys and extra search
 * words. `needs` ties a row to another setting, named alone or with the value it must have.
 * `isOffered` is a function, so the platform is asked when it is called and not while the module
 * loads. Rows with the control 'own' name no setting; `ChatSettingsPage` supplies them from a map
 * under the same id, so an id must change in both places.
 */
import { notOnPhone, type PreferenceSection } from '../../../kit/preferences/preference'
import { isVSCodeWebView } from '../../../runtime/platform'

/** The editor's own window has no goals. */
const notInEditor = () => !isVSCodeWebView()

// The chat page has three tabs, with a table each.

export const messagesSections: readonly PreferenceSection[] = [
  {
    title: 'settings.chat.section.work',
    rows: [
      {
        id: 'chat.group-activity', control: 'switch', setting: 'groupTurnActivity',
        label: 'settings.chat.groupActivity.label', description: 'settings.chat.groupActivity.description',
        keywords: 'tools steps fold collapse',
      },
      {
        id: 'chat.activity-mode', control: 'choice', setting: 'activityRenderMode', needs: 'groupTurnActivity',
        label: 'settings.chat.activityMode.label', keywords: 'tools steps',
        options: [
          { value: 'collapsed', label: 'settings.chat.activityMode.collapsed' },
          { value: 'summary', label: 'settings.chat.activityMode.summary' },
        ],
      },
      {
        id: 'chat.reasoning', control: 'switch', setting: 'showReasoningTraces',
        label: 'settings.chat.reasoning.label', keywords: 'thinking thoughts traces',
      },
      {
        id: 'chat.collapse-reasoning', control: 'switch', setting: 'collapsibleThinkingBlocks', needs: 'showReasoningTraces',
        label: 'settings.chat.collapseReasoning.label', keywords: 'thinking fold collapse',
      },
      {
        id: 'chat.expand-reasoning', control: 'switch', setting: 'expandThinkingWhileStreaming', needs: 'showReasoningTraces',
        label: 'settings.chat.expandReasoning.label', keywords: 'thinking open streaming',
      },
      {
        id: 'chat.changed-files', control: 'switch', setting: 'showTurnChangedFiles',
        label: 'settings.chat.changedFiles.label', keywords: 'diff edited files chips',
      },
      { id: 'chat.file-icons', control: 'switch', setting: 'toolFileIcons', label: 'settings.chat.fileIcons.label', keywords: 'symbols types' },
    ],
  },
  {
    title: 'settings.chat.section.reading',
    rows: [
      {
        id: 'chat.user-markdown', control: 'choice', setting: 'userMessageRenderingMode',
        label: 'settings.chat.userMarkdown.label', keywords: 'my messages prompt format',
        options: [
          { value: 'markdown', label: 'settings.chat.userMarkdown.markdown' },
          { value: 'plain', label: 'settings.chat.userMarkdown.plain' },
        ],
      },
      {
        id: 'chat.collapse-prompts', control: 'switch', setting: 'collapsibleUserMessages',
        label: 'settings.chat.collapsePrompts.label', keywords: 'my messages long fold show more',
      },
      { id: 'chat.code-wrap', control: 'switch', setting: 'codeBlockLineWrap', label: 'settings.chat.codeWrap.label', keywords: 'line wrap word wrap long lines' },
      { id: 'chat.table-wrap', control: 'switch', setting: 'tableCellWrap', label: 'settings.chat.tableWrap.label', keywords: 'columns cells' },
      {
        id: 'chat.diagrams', control: 'choice', setting: 'mermaidRenderingMode',
        label: 'settings.chat.diagrams.label', keywords: 'mermaid charts ascii svg',
        options: [
          { value: 'svg', label: 'settings.chat.diagrams.svg' },
          { value: 'ascii', label: 'settings.chat.diagrams.ascii' },
        ],
      },
      {
        id: 'chat.json-view', control: 'choice', setting: 'toolJsonViewMode',
        label: 'settings.chat.jsonView.label', keywords: 'tool output tree raw',
        options: [
          { value: 'summary', label: 'settings.chat.jsonView.summary' },
          { value: 'formatted', label: 'settings.chat.jsonView.formatted' },
          { value: 'raw', label: 'settings.chat.jsonView.raw' },
        ],
      },
      {
        id: 'chat.copy-plain', control: 'switch', setting: 'copyMessagesAsPlainText',
        label: 'settings.chat.copyPlain.label', description: 'settings.chat.copyPlain.description', keywords: 'clipboard markdown paste',
      },
      {
        id: 'chat.prompt-navigator', control: 'switch', setting: 'promptNavigatorEnabled', isOffered: notOnPhone,
        label: 'settings.chat.promptNavigator.label', description: 'settings.chat.promptNavigator.description', keywords: 'minimap outline jump',
      },
    ],
  },
  {
    id: 'chat.message-search',
    title: 'settings.morvalen.messageSearch.title',
    rows: [
      {
        id: 'chat.message-search-enabled', control: 'switch', setting: 'messageSearchEnabled',
        label: 'settings.morvalen.messageSearch.field.enabled', description: 'settings.morvalen.messageSearch.field.enabledInfo',
        keywords: 'find full text index history',
      },
      {
        id: 'chat.message-search-reasoning', control: 'switch', setting: 'messageSearchReasoning', needs: 'messageSearchEnabled',
        label: 'settings.morvalen.messageSearch.field.reasoning', keywords: 'thinking index',
      },
      {
        id: 'chat.message-search-index', control: 'own',
        label: 'settings.morvalen.messageSearch.field.index', keywords: 'rebuild reindex delete size disk space search messages',
      },
    ],
  },
]

/**
 * Two rows are 'own' because a plain control can't do their work: 'chat.enter-to-send' writes a
 * second setting that records the choice, and 'chat.persist-drafts' asks before it is switched
 * off. Their label and description keys are repeated in the components of the chat page, so a new
 * text key has to be entered in both. Sending with Enter and spell checking carry `notOnPhone`,
 * the other rows have no such condition. The history limit moves in steps of 10, so one step from
 * 40 leads to 50.
 */
export const composerSections: readonly PreferenceSection[] = [
  {
    id: 'chat.composer',
    title: 'settings.layout.chat.section.sending',
    rows: [
      {
        id: 'chat.enter-to-send', control: 'own', isOffered: notOnPhone,
        label: 'settings.morvalen.visual.field.enterToSend', description: 'settings.morvalen.visual.field.enterToSendHint',
        keywords: 'return key newline ctrl shift send message',
      },
      {
        id: 'chat.follow-up-behavior', control: 'choice', setting: 'followUpBehavior',
        label: 'settings.morvalen.visual.section.followUpBehavior', keywords: 'queue steer while working interrupt',
        options: [
          { value: 'queue', label: 'settings.chat.followUp.queue', explanation: 'settings.chat.followUp.queueInfo' },
          { value: 'steer', label: 'settings.chat.followUp.steer', explanation: 'settings.chat.followUp.steerInfo' },
        ],
      },
      {
        id: 'chat.large-text-paste', control: 'choice', setting: 'largeTextPasteBehavior',
        label: 'settings.morvalen.visual.field.largeTextPaste', description: 'settings.morvalen.visual.field.largeTextPasteHint',
        keywords: 'clipboard attach file log',
        options: [
          { value: 'ask', label: 'settings.chat.largePaste.ask' },
          { value: 'attach', label: 'settings.chat.largePaste.attach' },
          { value: 'inline', label: 'settings.chat.largePaste.inline' },
          { value: 'inline-double-paste', label: 'settings.chat.largePaste.inlineDoublePaste' },
        ],
      },
      {
        id: 'chat.subagent-read-only-banner', control: 'switch', setting: 'allowPromptingSubagentSessions',
        label: 'settings.morvalen.visual.field.allowPromptingSubagentSessions', keywords: 'subtask child sessions read only',
      },
    ],
  },
  {
    title: 'settings.layout.chat.section.draftsAndHistory',
    rows: [
      {
        id: 'chat.persist-drafts', control: 'own',
        label: 'settings.morvalen.visual.field.persistDraftMessages', description: 'settings.chat.persistDrafts.description',
        keywords: 'unsent text keep save restore',
      },
      {
        id: 'chat.spellcheck', control: 'switch', setting: 'inputSpellcheckEnabled', isOffered: notOnPhone,
        label: 'settings.morvalen.visual.field.enableSpellcheckInTextInputs', keywords: 'spelling red underline',
      },
      {
        id: 'chat.input-history-scope', control: 'choice', setting: 'inputHistoryScope',
        label: 'settings.morvalen.visual.field.inputHistoryScope', description: 'settings.morvalen.visual.field.inputHistoryScopeDescription',
        keywords: 'arrow up previous prompts',
        options: [
          { value: 'global', label: 'settings.chat.historyScope.global' },
          { value: 'session', label: 'settings.chat.historyScope.session' },
        ],
      },
      {
        id: 'chat.input-history-limit', control: 'number', setting: 'inputHistoryLimit', step: 10,
        unit: 'settings.morvalen.visual.field.inputHistoryLimitUnit',
        label: 'settings.morvalen.visual.field.inputHistoryLimit', keywords: 'arrow up previous prompts how many',
      },
    ],
  },
]

/**
 * The readback limits hang on the value of `readbackContextMode`: 'conversation' goes with the
 * number of turns, 'user-only' with the number of messages, 'prompt-only' with neither. The values
 * in `needs` must be spelled as in the options above them. The goal rows form a chain:
 * `sessionGoalEnabled` is needed by the turn limit and the budget switch, and that switch by the
 * budget size, which names only its direct condition. The checker row has no `needs`. All goal
 * rows carry `notInEditor`, so a new one needs it too. One budget step leads from 100,000 to
 * 150,000.
 */
export const assistanceSections: readonly PreferenceSection[] = [
  {
    title: 'settings.readback.title',
    description: 'settings.readback.description',
    rows: [
      {
        id: 'chat.readback-model', control: 'own',
        label: 'settings.readback.modelLabel', description: 'settings.readback.modelDescription', keywords: 'understand check prompt rephrase',
      },
      {
        id: 'chat.readback-context', control: 'choice', setting: 'readbackContextMode',
        label: 'settings.readback.contextTitle', keywords: 'conversation history',
        options: [
          { value: 'conversation', label: 'settings.readback.contextConversation' },
          { value: 'user-only', label: 'settings.readback.contextUserOnly' },
          { value: 'prompt-only', label: 'settings.readback.contextPromptOnly' },
        ],
      },
      {
        id: 'chat.readback-turns', control: 'number', setting: 'readbackTurnLimit',
        needs: { setting: 'readbackContextMode', value: 'conversation' },
        unit: 'settings.readback.contextConversationUnit', label: 'settings.readback.turnLimit', keywords: 'conversation length',
      },
      {
        id: 'chat.readback-messages', control: 'number', setting: 'readbackUserLimit',
        needs: { setting: 'readbackContextMode', value: 'user-only' },
        unit: 'settings.readback.contextUserUnit', label: 'settings.readback.userLimit', keywords: 'conversation length',
      },
    ],
  },
  {
    id: 'chat.session-assistance',
    title: 'settings.morvalen.visual.section.sessionAssistance',
    rows: [
      {
        id: 'chat.draft-starters-visible', control: 'switch', setting: 'draftStartersVisible',
        label: 'settings.morvalen.visual.field.draftStartersVisible', keywords: 'suggestions new session commands skills presets',
      },
      {
        id: 'chat.session-recap', control: 'switch', setting: 'sessionRecapEnabled',
        label: 'settings.morvalen.visual.field.sessionRecap', description: 'settings.chat.recap.description', keywords: 'summary what happened',
      },
      {
        id: 'chat.session-suggestion', control: 'switch', setting: 'sessionSuggestionEnabled',
        label: 'settings.morvalen.visual.field.sessionSuggestion', description: 'settings.chat.suggestion.description',
        keywords: 'next step chip follow up',
      },
      {
        id: 'chat.session-review-offer', control: 'switch', setting: 'sessionReviewOfferEnabled', isOffered: notOnPhone,
        label: 'settings.morvalen.visual.field.sessionReviewOffer', description: 'settings.chat.reviewOffer.description',
        keywords: 'walkthrough explain changes finished done',
      },
    ],
  },
  {
    id: 'chat.goals',
    title: 'settings.morvalen.visual.goal.sectionTitle',
    description: 'settings.morvalen.visual.goal.description',
    rows: [
      {
        id: 'chat.session-goal', control: 'switch', setting: 'sessionGoalEnabled', isOffered: notInEditor,
        label: 'settings.morvalen.visual.field.sessionGoal', keywords: 'objective until done loop autonomous continue',
      },
      {
        id: 'chat.session-goal-checker', control: 'own', isOffered: notInEditor,
        label: 'settings.morvalen.visual.goal.checkerLabel', description: 'settings.morvalen.visual.goal.checkerInfo', keywords: 'judge classifier small model',
      },
      {
        id: 'chat.session-goal-max-turns', control: 'number', setting: 'sessionGoalMaxTurns', needs: 'sessionGoalEnabled', isOffered: notInEditor,
        unit: 'settings.morvalen.visual.goal.maxTurnsUnit',
        label: 'settings.morvalen.visual.goal.maxTurnsLabel', description: 'settings.morvalen.visual.goal.maxTurnsInfo', keywords: 'limit stop cost',
      },
      {
        id: 'chat.session-goal-budget', control: 'switch', setting: 'sessionGoalDefaultBudgetEnabled', needs: 'sessionGoalEnabled', isOffered: notInEditor,
        label: 'settings.morvalen.visual.goal.budgetLabel', description: 'settings.morvalen.visual.goal.budgetInfo', keywords: 'tokens limit cost money',
      },
      {
        id: 'chat.session-goal-budget-size', control: 'number', setting: 'sessionGoalDefaultBudget', step: 50_000,
        needs: 'sessionGoalDefaultBudgetEnabled', isOffered: notInEditor, unit: 'settings.morvalen.visual.goal.budgetUnit',
        label: 'settings.morvalen.visual.goal.budgetSizeLabel', keywords: 'tokens limit cost money',
      },
    ],
  },
]
