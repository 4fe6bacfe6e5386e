/*
 * Describes the general settings as data. generalSections holds the cards and their rows in order
 * of display, and generalItems turns them into a flat list of settings items and adds those that
 * have no row here. Titles, labels and descriptions are translation keys, while keywords are plain
 * English words. Both arrays are built once, when the module loads.
 */
import { isDesktopShell } from '../../runtime/platform'
import type { SettingsItem } from '../../shell/settings-pages'
import { itemsOf, type PreferenceSection } from '../preferences/preference'

/**
 * A row with control 'switch' names the setting it changes; 'own' names none, so its control has
 * to come from elsewhere. Ids keep prefixes such as 'appearance.', 'chat.' and 'sessions.' though
 * the rows stand together here, so the prefix does not tell the page. The usage reports row passes
 * isDesktopShell itself, without calling it, which leaves the question to whoever reads isOffered.
 */
export const generalSections: readonly PreferenceSection[] = [
  {
    title: 'settings.layout.general.panels.title',
    rows: [
      {
        id: 'appearance.session-tabs', control: 'switch', setting: 'sessionTabsEnabled',
        label: 'settings.morvalen.visual.field.sessionTabs', description: 'settings.morvalen.visual.field.sessionTabsInfo',
        keywords: 'tab bar strip open sessions',
      },
      {
        id: 'appearance.layout-animations', control: 'switch', setting: 'layoutAnimations',
        label: 'settings.morvalen.visual.field.layoutAnimations', description: 'settings.morvalen.visual.field.layoutAnimationsInfo',
        keywords: 'motion movement reduce transitions speed',
      },
      {
        id: 'chat.dotfiles', control: 'own',
        label: 'settings.morvalen.visual.field.showDotfiles', description: 'settings.morvalen.visual.field.showDotfilesInfo',
        keywords: 'dotfiles dot files folders hidden tree',
      },
    ],
  },
  {
    title: 'settings.layout.general.agentTools.title',
    description: 'settings.layout.general.agentTools.description',
    rows: [
      {
        id: 'sessions.agent-control-tool', control: 'switch', setting: 'agentControlToolEnabled',
        label: 'settings.agentTools.control.label', description: 'settings.agentTools.control.description',
        keywords: 'mcp tool start sessions dispatch',
      },
      {
        id: 'sessions.agent-notify-tool', control: 'switch', setting: 'agentNotifyToolEnabled',
        label: 'settings.agentTools.notify.label', description: 'settings.agentTools.notify.description',
        keywords: 'mcp tool message alert',
      },
      {
        id: 'sessions.agent-render-tool', control: 'switch', setting: 'agentRenderToolEnabled',
        label: 'settings.agentTools.render.label', description: 'settings.agentTools.render.description',
        keywords: 'mcp tool html pages charts',
      },
      {
        id: 'sessions.agent-tools-code-mode', control: 'switch', setting: 'agentToolsCodeMode',
        label: 'settings.agentTools.codeMode.label', description: 'settings.agentTools.codeMode.description',
        keywords: 'script execute tokens',
      },
    ],
  },
  {
    title: 'settings.morvalen.visual.section.privacy',
    rows: [
      {
        id: 'appearance.usage-reports', control: 'switch', setting: 'reportUsage',
        label: 'settings.morvalen.visual.field.sendAnonymousUsageReports',
        description: 'settings.morvalen.visual.field.sendAnonymousUsageReportsHint',
        keywords: 'telemetry analytics tracking statistics',
        isOffered: isDesktopShell,
      },
    ],
  },
]

/**
 * Rows come in through itemsOf, so a new row in generalSections needs no second entry. The entries
 * after it stand for things outside those rows, such as the user variables and the app links. They
 * say titleKey and descriptionKey where rows say label and description, and the description may be
 * left out.
 */
export const generalItems: readonly SettingsItem[] = [
  ...itemsOf(generalSections),
  {
    id: 'sessions.opencode-binary', titleKey: 'settings.morvalen.opencodeCli.field.binaryPath',
    keywords: 'opencode binary path program cli command executable install',
  },
  {
    id: 'sessions.opencode-restart', titleKey: 'settings.morvalen.opencodeCli.restart.title',
    descriptionKey: 'settings.morvalen.opencodeCli.restart.description', keywords: 'reload reboot agent',
  },
  { id: 'general.environment-variables', titleKey: 'settings.environment.user.title', keywords: 'env secrets tokens keys shell path' },
  { id: 'general.app-links', titleKey: 'settings.appLinks.title', keywords: 'editor protocol open other applications scheme trust' },
]
