import { isDesktopShell, isVSCodeWebView, isWebRuntime } from '../runtime/platform'
import type { SettingsPageSlug } from '../shell/settings-pages'
import type { IconName } from '../ui/icons/icon'

// What the settings screen knows of each page before it is loaded. Which of them there are tells `shell/settings-pages.ts`.

export const settingsNavGroups = ['general', 'projects', 'opencode', 'content'] as const
export type SettingsNavGroup = (typeof settingsNavGroups)[number]

export type SettingsRuntimeContext = {
  isVSCode: boolean
  isDesktop: boolean
  isWeb: boolean
  /** The screen is in its phone layout. */
  isMobile: boolean
  routingAvailable: boolean
  /** An organisation's policy governs the settings of the server. */
  enterpriseMode: boolean
  keshBlockedByEnterprise: boolean
}

export type SettingsPageEntry = {
  slug: SettingsPageSlug | 'home'
  title: string
  group: SettingsNavGroup
  /** "split": a list of entries beside the one that is chosen. */
  kind: 'single' | 'split'
  icon?: IconName
  description?: string
  keywords: readonly string[]
  isAvailable?: (context: SettingsRuntimeContext) => boolean
}

const outsideEditor = ({ isVSCode }: SettingsRuntimeContext) => !isVSCode

function page(
  slug: SettingsPageEntry['slug'],
  title: string,
  group: SettingsNavGroup,
  icon: IconName | undefined,
  keywords: string,
  more: Pick<Partial<SettingsPageEntry>, 'kind' | 'isAvailable' | 'description'> = {},
): SettingsPageEntry {
  return { slug, title, group, icon, keywords: keywords.split(', '), kind: 'single', ...more }
}

/** In the order of the navigation. */
export const settingsPageRegistry: readonly SettingsPageEntry[] = [
  page('home', 'Settings', 'general', undefined, 'search, settings', { description: 'Search and jump to common pages.' }),
  page('general', 'General', 'general', 'settings-3', 'general, privacy, telemetry, tools, environment, binary, cli'),
  page('appearance', 'Appearance', 'general', 'palette', 'theme, font, spacing, padding, colors, language'),
  page('chat', 'Chat', 'general', 'chat-ai-3',
    'tools, diff, reasoning, dotfiles, draft, queue, output, copy, image, split messages, message actions'),
  page('notifications', 'Notifications', 'general', 'notification-3', 'alerts, native, sound, push'),
  page('sessions', 'Sessions', 'general', 'chat-history', 'defaults, default agent, default model, retention, memory, limits, zen'),
  page('routing', 'Routing', 'general', 'signpost', 'routing, auto, kesh, model routing, categories, safety net, auto-accept, fallback, classifier', {
    description: 'Pick the right model for each message automatically, and get asked before risky actions in auto-accepted sessions.',
    isAvailable: (context) => !context.isVSCode && context.routingAvailable && !context.keshBlockedByEnterprise,
  }),
  page('shortcuts', 'Shortcuts', 'general', 'command', 'keyboard, hotkeys, shortcuts, bindings',
    { isAvailable: (context) => !context.isVSCode && !context.isMobile }),
  page('usage', 'Usage', 'general', 'bar-chart-2', 'quota, billing, tokens, usage, limits'),
  page('voice', 'Voice', 'general', 'mic', 'voice, dictation, speech, microphone, transcription, whisper, read aloud, tts', { isAvailable: outsideEditor }),
  page('about', 'About', 'general', 'information', 'about, version, updates, release, changelog',
    { isAvailable: outsideEditor }),
  page('projects', 'Projects', 'projects', 'folders', 'project, projects, worktree, worktrees, repo, repository, directory',
    { kind: 'split', isAvailable: outsideEditor }),
  page('git', 'Git', 'projects', 'git-branch', 'git, identity, identities, author, email, ssh key, signing, commit, gitmoji, gitignore', { isAvailable: outsideEditor }),
  page('integrations', 'GitHub and GitLab', 'projects', 'github',
    'integrations, github, gitlab, account, accounts, sign in, login, token, credentials, push', { isAvailable: outsideEditor }),
  page('providers', 'Providers', 'opencode', 'cloud', 'provider, models, api key, sign in, account, connect'),
  page('agents', 'Agents', 'opencode', 'robot-2',
    'agent, agents, subagent, subagents, persona, role, system prompt, permissions, permission, assistant', { kind: 'split' }),
  page('commands', 'Commands', 'opencode', 'slash-commands-2', 'command, commands, slash, slash commands, macro, prompt, template', { kind: 'split' }),
  page('web-search', 'Web search', 'opencode', 'global', 'web search, websearch, search, internet, exa, tavily, firecrawl, parallel'),
  page('behavior', 'Behavior', 'opencode', 'brain', 'behavior, agents.md, system prompt, global rules, instructions, override'),
  page('mcp', 'MCP', 'opencode', 'server', 'mcp, model context protocol, servers, tools, remote, stdio', { kind: 'split' }),
  page('plugins', 'Plugins', 'opencode', 'plug-2', 'plugin, plugins, addons, npm', { kind: 'split' }),
  page('skills.installed', 'Skills', 'content', 'book-open', 'skill, skills, instructions, scripts, know-how, ability', { kind: 'split' }),
  page('skills.catalog', 'Skills catalog', 'content', 'download', 'skill, skills, catalog, marketplace, store, install, repository, download'),
  page('snippets', 'Snippets', 'content', 'file-text', 'snippet, snippets, text block, reuse, hashtag, alias, template', { kind: 'split' }),
  page('magic-prompts', 'Magic Prompts', 'content', 'ai-generate-2', 'prompts, templates, git, github, review, commit, pull request',
    { kind: 'split', isAvailable: outsideEditor }),
]

const entries = new Map<string, SettingsPageEntry>(settingsPageRegistry.map((entry) => [entry.slug, entry]))

export function findSettingsPage(slug: string): SettingsPageEntry | undefined {
  return entries.get(slug)
}

/** A stored value may be of an older version; what stands for no page leads to the first screen. */
export function normalizeSettingsPageSlug(stored: string): SettingsPageEntry['slug'] {
  return entries.get(stored.trim().toLowerCase())?.slug ?? 'home'
}

export function isSettingsPageAvailable({ isAvailable }: SettingsPageEntry, context: SettingsRuntimeContext): boolean {
  return isAvailable?.(context) ?? true
}

export function buildSettingsRuntimeContext(
  given: Pick<SettingsRuntimeContext, 'isMobile' | 'routingAvailable' | 'enterpriseMode' | 'keshBlockedByEnterprise'>,
): SettingsRuntimeContext {
  const isDesktop = isDesktopShell()
  return { isVSCode: isVSCodeWebView(), isDesktop, isWeb: !isDesktop && isWebRuntime(), ...given }
}
