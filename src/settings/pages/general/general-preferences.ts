/*
 * Declares the rows of the general settings and the flat list of items made from them. GeneralPage
 * draws generalSections card by card; generalItems takes the same rows through itemsOf, together
 * with the desktop items and blocks that are not preference rows. Both arrays are built at module
 * load, while the conditions for a row are functions that look at the platform or a store when
 * called. The controls 'switch', 'number' and 'choice' name a setting; 'own' leaves the control to
 * a component that GeneralPage supplies under the row's id.
 */
import { canDriveBrowser, isDesktopShell } from '../../../runtime/platform'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import type { SettingsItem } from '../../../shell/settings-pages'
import { useUIStore } from '../../../shell/ui-store'
import { desktopItems } from '../../desktop/desktop-items'
import { itemsOf, notOnPhone, onlyWithoutMouse, type PreferenceSection } from '../../../kit/preferences/preference'

/** The shells of Windows know no such difference. */
const hasLoginShells = () => useDirectoryStore.getState().homeDirectory.startsWith('/')
/**
 * Reads the keymap at the moment of the call and subscribes to nothing. Whoever draws the rows
 * must therefore render again when the keymap changes, as GeneralPage does by selecting
 * fileEditorKeymap; without that, going from 'default' to 'vim' might not bring up the mappings
 * row until something else caused a render. The word 'vim' must match the option value of the
 * keymap row below. hasLoginShells also looks at call time: a home of '/home/me' gives true,
 * 'C:/Users/me' gives false.
 */
const hasVimKeys = () => useUIStore.getState().fileEditorKeymap === 'vim'

/**
 * Order here is order on the page, for the cards and for the rows within them. The id of an 'own'
 * row has to agree with the map in GeneralPage and with the settingsItem of the component, as
 * 'chat.dotfiles' does with HiddenFilesRow. Such a component also names its label and description
 * itself, so a changed translation key has to be changed in both places. The prefix of an id does
 * not tell the page. Titles double as React keys in GeneralPage, so two sections may not share
 * one. A row without isOffered carries no condition.
 */
export const generalSections: readonly PreferenceSection[] = [
  {
    title: 'settings.layout.general.files.title',
    rows: [
      {
        id: 'appearance.auto-save-enabled',
        control: 'switch',
        setting: 'autoSaveEnabled',
        label: 'settings.morvalen.visual.field.autoSaveEnabled',
        description: 'settings.morvalen.visual.field.autoSaveEnabledInfo',
        keywords: 'autosave write automatically editor',
      },
      {
        id: 'general.file-viewer-preview',
        control: 'own',
        label: 'settings.morvalen.defaults.field.openFilesPreview',
        description: 'settings.morvalen.defaults.field.openFilesPreviewInfo',
        keywords: 'markdown html svg csv json rendered view mode',
      },
      {
        id: 'appearance.file-editor-keymap',
        control: 'choice',
        setting: 'fileEditorKeymap',
        label: 'settings.morvalen.visual.field.fileEditorKeymap',
        keywords: 'vim vi key bindings shortcuts modal editor',
        options: [
          { value: 'default', label: 'settings.morvalen.visual.option.fileEditorKeymap.default' },
          { value: 'vim', label: 'settings.morvalen.visual.option.fileEditorKeymap.vim' },
        ],
      },
      {
        id: 'appearance.file-editor-vim-mappings',
        control: 'own',
        label: 'settings.morvalen.visual.field.fileEditorVimMappings',
        description: 'settings.morvalen.visual.field.fileEditorVimMappingsInfo',
        keywords: 'vimrc remap jk escape',
        isOffered: hasVimKeys,
      },
      {
        id: 'appearance.editor-font-size',
        control: 'number',
        setting: 'editorFontSize',
        label: 'settings.morvalen.visual.field.editorFontSize',
        keywords: 'font bigger smaller zoom code',
      },
      {
        id: 'appearance.file-tree-side',
        control: 'choice',
        setting: 'fileTreeSide',
        label: 'settings.morvalen.visual.field.fileTreeSide',
        keywords: 'explorer position',
        isOffered: notOnPhone,
        options: [
          { value: 'left', label: 'settings.morvalen.visual.option.fileTreeSide.lineStart' },
          { value: 'right', label: 'settings.morvalen.visual.option.fileTreeSide.lineEnd' },
        ],
      },
      {
        id: 'appearance.confirm-file-tree-move',
        control: 'switch',
        setting: 'confirmFileTreeMove',
        label: 'settings.morvalen.visual.field.confirmFileTreeMove',
        keywords: 'drag drop question rename folder',
        isOffered: notOnPhone,
      },
      {
        id: 'chat.dotfiles',
        control: 'own',
        label: 'settings.morvalen.visual.field.showDotfiles',
        description: 'settings.morvalen.visual.field.showDotfilesInfo',
        keywords: 'dotfiles dot files folders hidden tree',
      },
    ],
  },
  {
    title: 'settings.layout.general.terminal.title',
    rows: [
      {
        id: 'appearance.terminal-shell',
        control: 'own',
        label: 'settings.morvalen.visual.field.terminalShell',
        description: 'settings.morvalen.visual.field.terminalShellHint',
        keywords: 'bash zsh fish console command line prompt',
      },
      {
        id: 'appearance.terminal-login-shell',
        control: 'own',
        isOffered: hasLoginShells,
        label: 'settings.morvalen.visual.field.terminalLoginShell',
        description: 'settings.morvalen.visual.field.terminalLoginShellInfo',
        keywords: 'profile path environment',
      },
      {
        id: 'appearance.terminal-quick-keys',
        control: 'switch',
        setting: 'terminalQuickKeys',
        label: 'settings.morvalen.visual.field.terminalQuickKeys',
        description: 'settings.morvalen.visual.field.terminalQuickKeysInfo',
        keywords: 'escape tab control alt arrows phone tablet keyboard',
        isOffered: onlyWithoutMouse,
      },
      {
        id: 'appearance.terminal-font-size',
        control: 'number',
        setting: 'terminalFontSize',
        label: 'settings.morvalen.visual.field.terminalFontSize',
        keywords: 'font bigger smaller zoom console',
      },
    ],
  },
  {
    title: 'settings.layout.general.panels.title',
    rows: [
      {
        id: 'appearance.session-tabs',
        control: 'switch',
        setting: 'sessionTabsEnabled',
        label: 'settings.morvalen.visual.field.sessionTabs',
        description: 'settings.morvalen.visual.field.sessionTabsInfo',
        keywords: 'tab bar strip open sessions',
        isOffered: notOnPhone,
      },
      {
        id: 'appearance.web-links',
        control: 'switch',
        setting: 'openLinksInBrowserPanel',
        label: 'settings.morvalen.visual.field.webLinks',
        description: 'settings.morvalen.visual.field.webLinksInfo',
        keywords: 'url website pages browser panel preview',
        // Both conditions have to hold: a phone that can drive a browser does not get the row, nor
        // does a desktop that cannot. The arrow function puts the calls off until the row is asked
        // about; written as a bare expression they would run at module load and leave a fixed
        // boolean where a function belongs. canDriveBrowser comes first, so notOnPhone is not
        // called when that gives false. Rows with a single condition hand over the function
        // itself.
        isOffered: () => canDriveBrowser() && notOnPhone(),
      },
      {
        id: 'appearance.tracker-links',
        control: 'switch',
        setting: 'openTrackerLinksOnBoard',
        label: 'settings.morvalen.visual.field.trackerLinks',
        description: 'settings.morvalen.visual.field.trackerLinksInfo',
        keywords: 'github gitlab issue pull merge request url browser',
      },
      {
        id: 'appearance.layout-animations',
        control: 'switch',
        setting: 'layoutAnimations',
        label: 'settings.morvalen.visual.field.layoutAnimations',
        description: 'settings.morvalen.visual.field.layoutAnimationsInfo',
        keywords: 'motion movement reduce transitions speed',
      },
    ],
  },
  {
    title: 'settings.layout.general.agentTools.title',
    description: 'settings.layout.general.agentTools.description',
    rows: [
      {
        id: 'sessions.agent-control-tool',
        control: 'switch',
        setting: 'agentControlToolEnabled',
        label: 'settings.agentTools.control.label',
        description: 'settings.agentTools.control.description',
        keywords: 'mcp tool start sessions dispatch',
      },
      {
        id: 'sessions.agent-web-tool',
        control: 'switch',
        setting: 'agentWebToolEnabled',
        label: 'settings.agentTools.web.label',
        description: 'settings.agentTools.web.description',
        keywords: 'mcp tool browser pages open click screenshot',
      },
      {
        id: 'sessions.browser-provider',
        control: 'own',
        label: 'settings.agentTools.browserProvider.label',
        description: 'settings.agentTools.browserProvider.description',
        keywords: 'browser extension agent pages',
      },
      {
        id: 'sessions.agent-notify-tool',
        control: 'switch',
        setting: 'agentNotifyToolEnabled',
        label: 'settings.agentTools.notify.label',
        description: 'settings.agentTools.notify.description',
        keywords: 'mcp tool message alert',
      },
      {
        id: 'sessions.agent-render-tool',
        control: 'switch',
        setting: 'agentRenderToolEnabled',
        label: 'settings.agentTools.render.label',
        description: 'settings.agentTools.render.description',
        keywords: 'mcp tool html pages charts',
      },
      {
        id: 'sessions.agent-knowledge-tool',
        control: 'switch',
        setting: 'agentKnowledgeToolEnabled',
        label: 'settings.agentTools.knowledge.label',
        description: 'settings.agentTools.knowledge.description',
        keywords: 'mcp tool project notes plans todos',
      },
      {
        id: 'sessions.agent-memory-tool',
        control: 'switch',
        setting: 'agentMemoryToolEnabled',
        label: 'settings.agentTools.memory.label',
        description: 'settings.agentTools.memory.description',
        keywords: 'mcp tool remember learn',
      },
      {
        id: 'sessions.agent-tools-code-mode',
        control: 'switch',
        setting: 'agentToolsCodeMode',
        label: 'settings.agentTools.codeMode.label',
        description: 'settings.agentTools.codeMode.description',
        keywords: 'script execute tokens',
      },
    ],
  },
  {
    title: 'settings.layout.general.connection.title',
    rows: [
      {
        id: 'chat.message-transport',
        control: 'choice',
        setting: 'messageStreamTransport',
        label: 'settings.morvalen.visual.field.messageTransport',
        description: 'settings.morvalen.visual.field.messageTransportInfo',
        keywords: 'websocket web socket sse server-sent events proxy stream connection',
        options: [
          {
            value: 'auto',
            label: 'settings.morvalen.visual.option.messageTransport.auto',
            explanation: 'settings.morvalen.visual.option.messageTransport.autoInfo',
          },
          {
            value: 'ws',
            label: 'settings.morvalen.visual.option.messageTransport.ws',
            explanation: 'settings.morvalen.visual.option.messageTransport.wsInfo',
          },
          {
            value: 'sse',
            label: 'settings.morvalen.visual.option.messageTransport.sse',
            explanation: 'settings.morvalen.visual.option.messageTransport.sseInfo',
          },
        ],
      },
    ],
  },
  {
    title: 'settings.morvalen.visual.section.privacy',
    rows: [
      {
        id: 'appearance.usage-reports',
        control: 'switch',
        setting: 'reportUsage',
        label: 'settings.morvalen.visual.field.sendAnonymousUsageReports',
        description: 'settings.morvalen.visual.field.sendAnonymousUsageReportsHint',
        keywords: 'telemetry analytics tracking statistics',
        isOffered: isDesktopShell,
      },
    ],
  },
]

/**
 * Derived for the rows, written by hand for the rest. A row added to generalSections arrives
 * through itemsOf and a desktop item through desktopItems, so an entry is needed here just for
 * blocks without a row, such as passkeys. The two OpenCode entries lead the list although their
 * card closes the page: this order does not follow the page. Entries written by hand say titleKey
 * and descriptionKey where rows say label and description, and the description may be missing, as
 * it is for passkeys.
 */
export const generalItems: readonly SettingsItem[] = [
  {
    id: 'sessions.opencode-binary',
    titleKey: 'settings.morvalen.opencodeCli.field.binaryPath',
    keywords: 'opencode binary path program cli command executable install address url',
  },
  {
    id: 'sessions.opencode-restart',
    titleKey: 'settings.morvalen.opencodeCli.restart.title',
    descriptionKey: 'settings.morvalen.opencodeCli.restart.description',
    keywords: 'reload reboot agent',
  },
  ...itemsOf(generalSections),
  ...desktopItems,
  { id: 'general.environment-variables', titleKey: 'settings.environment.user.title', keywords: 'env secrets tokens keys shell path' },
  {
    id: 'general.passkeys',
    titleKey: 'settings.morvalen.passkeys.title',
    keywords: 'passkey password login sign out log out logout fingerprint session security',
  },
  { id: 'general.app-links', titleKey: 'settings.appLinks.title', keywords: 'editor protocol open other applications scheme trust' },
]
