/*
 * Describes each page of the settings by slug, title, group, icon, search words and the
 * surroundings it makes sense in, without importing any page. The `page` helper fills in the usual
 * values, so an entry spells out only what differs. The order of the array matters, as readers
 * filter it without sorting. Two lookups at the end turn a slug, or a stored text that may be one,
 * into an entry or a slug that is known.
 */
import type { TranslationKey } from '../i18n/translate'
import type { SettingsPageSlug } from '../shell/settings-pages'
import type { IconName } from '../ui/icons/icon'

// What the settings screen knows of each page before it is loaded. Which of them there are tells `shell/settings-pages.ts`.

export const settingsNavGroups = ['general', 'projects', 'opencode', 'content'] as const
/**
 * Derived from the list, so a group added there can be used by pages at once, and a misspelt one
 * is a type error.
 */
type SettingsNavGroup = (typeof settingsNavGroups)[number]

/**
 * What `isAvailable` may base its answer on. The caller gathers these values and passes them in,
 * so the registry itself reads no store.
 */
type SettingsSurroundings = {
  isVSCode: boolean
  /** The screen is in its phone layout. */
  isMobile: boolean
  /** The server has model routing, and no organisation's policy forbids it. */
  hasRouting: boolean
}

export type SettingsPageEntry = {
  /**
   * Must be unique within the registry, because the lookup stops at the first match.
   */
  slug: SettingsPageSlug
  /**
   * A key and not a text: the registry is built once, when the module loads, while the language
   * can change later.
   */
  titleKey: TranslationKey
  group: SettingsNavGroup
  /** "split": a list of entries beside the one that is chosen. */
  kind: 'single' | 'split'
  icon: IconName
  /**
   * Further words for finding the page, as plain English text that isn't translated.
   */
  keywords: readonly string[]
  /**
   * Answers only for the surroundings. `listOfferedPages` also asks that the page is among the
   * loaded ones, so true alone doesn't put it on the screen.
   */
  isAvailable: (surroundings: SettingsSurroundings) => boolean
}

/**
 * Shared by the pages that are left out inside the VS Code webview but shown everywhere else, the
 * phone layout included.
 */
const outsideEditor = ({ isVSCode }: SettingsSurroundings) => !isVSCode

/**
 * Builds an entry from the values each page must have. `more` accepts just the two fields with a
 * default, so the rest can't be overridden by accident.
 */
function page(
  slug: SettingsPageSlug,
  titleKey: TranslationKey,
  group: SettingsNavGroup,
  icon: IconName,
  keywords: string,
  more: Pick<Partial<SettingsPageEntry>, 'kind' | 'isAvailable'> = {},
): SettingsPageEntry {
  // Words are split at a comma with one space: "theme, font" gives two, "split messages" stays
  // one, and "a,b" without the space would stay one as well. `more` comes last so that it wins
  // over the defaults: `{ kind: 'split' }` alone leaves the page available everywhere.
  return { slug, titleKey, group, icon, keywords: keywords.split(', '), kind: 'single', isAvailable: () => true, ...more }
}

/** In the order of the navigation. */
export const settingsPageRegistry: readonly SettingsPageEntry[] = [
  page('general', 'settings.page.general.title', 'general', 'settings-3', 'general, privacy, telemetry, tools, environment, binary, cli'),
  page('appearance', 'settings.page.appearance.title', 'general', 'palette', 'theme, font, spacing, padding, colors, language'),
  page(
    'chat',
    'settings.page.chat.title',
    'general',
    'chat-ai-3',
    'tools, diff, reasoning, dotfiles, draft, queue, output, copy, image, split messages, message actions',
  ),
  page('notifications', 'settings.page.notifications.title', 'general', 'notification-3', 'alerts, native, sound, push'),
  page(
    'sessions',
    'settings.page.sessions.title',
    'general',
    'chat-history',
    'defaults, default agent, default model, retention, memory, limits, zen',
  ),
  page(
    'routing',
    'settings.page.routing.title',
    'general',
    'signpost',
    'routing, auto, kesh, model routing, categories, safety net, auto-accept, fallback, classifier',
    { isAvailable: ({ isVSCode, hasRouting }) => !isVSCode && hasRouting },
  ),
  page('shortcuts', 'settings.page.shortcuts.title', 'general', 'command', 'keyboard, hotkeys, shortcuts, bindings', {
    // The only entry that depends on the layout: it is left out in VS Code and on phones, and
    // comes back when the screen leaves the phone layout.
    isAvailable: ({ isVSCode, isMobile }) => !isVSCode && !isMobile,
  }),
  page(
    'voice',
    'settings.page.voice.title',
    'general',
    'mic',
    'voice, dictation, speech, microphone, transcription, whisper, read aloud, tts',
    { isAvailable: outsideEditor },
  ),
  page('extensions', 'settings.page.extensions.title', 'general', 'puzzle', 'extensions, add-ons, packages, panels, install', {
    isAvailable: outsideEditor,
  }),
  page('usage', 'settings.page.usage.title', 'general', 'bar-chart-2', 'quota, billing, tokens, usage, limits'),
  page('about', 'settings.page.about.title', 'general', 'information', 'about, version, updates, release, changelog', {
    isAvailable: outsideEditor,
  }),
  page(
    'projects',
    'settings.page.projects.title',
    'projects',
    'folders',
    'project, projects, worktree, worktrees, repo, repository, directory',
    { kind: 'split', isAvailable: outsideEditor },
  ),
  page(
    'remote-instances',
    'settings.remoteInstances.page.title',
    'projects',
    'computer',
    'remote, instances, devices, phone, pair, qr, servers, ssh, tunnels, forwarding, connection',
    { isAvailable: outsideEditor },
  ),
  page(
    'tunnel',
    'settings.page.tunnel.title',
    'projects',
    'global',
    'tunnel, external, internet, cloudflare, ngrok, qr, remote, mobile, share, public',
    { isAvailable: outsideEditor },
  ),
  page(
    'git',
    'settings.page.git.title',
    'projects',
    'git-branch',
    'git, identity, identities, author, email, ssh key, signing, commit, gitmoji, gitignore',
    { isAvailable: outsideEditor },
  ),
  page(
    'integrations',
    'settings.page.integrations.title',
    'projects',
    'user',
    'integrations, github, gitlab, linear, account, accounts, sign in, login, token, credentials, push',
    { isAvailable: outsideEditor },
  ),
  page(
    'isolated-spaces',
    'settings.morvalen.spaces.title',
    'projects',
    'box-3',
    'isolated, space, spaces, container, docker, podman, sandbox',
    { isAvailable: outsideEditor },
  ),
  page('providers', 'settings.page.providers.title', 'opencode', 'cloud', 'provider, models, api key, sign in, account, connect'),
  page(
    'web-search',
    'settings.page.webSearch.title',
    'opencode',
    'global',
    'web search, websearch, search, internet, exa, tavily, firecrawl, parallel',
  ),
  page(
    'agents',
    'settings.page.agents.title',
    'opencode',
    'ai-agent',
    'agent, agents, subagent, subagents, persona, role, system prompt, permissions, permission, assistant',
    { kind: 'split' },
  ),
  page(
    'behavior',
    'settings.page.behavior.title',
    'opencode',
    'brain',
    'behavior, agents.md, system prompt, global rules, instructions, override',
  ),
  page(
    'commands',
    'settings.page.commands.title',
    'opencode',
    'slash-commands-2',
    'command, commands, slash, slash commands, macro, prompt, template',
    { kind: 'split' },
  ),
  page('mcp', 'settings.page.mcp.title', 'opencode', 'server', 'mcp, model context protocol, servers, tools, remote, stdio', {
    kind: 'split',
  }),
  page('plugins', 'settings.page.plugins.title', 'opencode', 'plug-2', 'plugin, plugins, addons, npm', { kind: 'split' }),
  page(
    'magic-prompts',
    'settings.magicPrompts.sidebar.title',
    'content',
    'ai-generate-2',
    'prompts, templates, git, github, review, commit, pull request',
    { kind: 'split', isAvailable: outsideEditor },
  ),
  page(
    'snippets',
    'settings.page.snippets.title',
    'content',
    'chat-thread',
    'snippet, snippets, text block, reuse, hashtag, alias, template',
    { kind: 'split' },
  ),
  page(
    'skills.installed',
    'settings.page.skills.title',
    'content',
    'book-open',
    'skill, skills, instructions, scripts, know-how, ability',
    { kind: 'split' },
  ),
  page(
    'skills.catalog',
    'settings.page.skillsCatalog.title',
    'content',
    'book',
    'skill, skills, catalog, marketplace, store, install, repository, download',
  ),
]

/**
 * Compares exactly, so case and spaces count, and gives undefined for an unknown slug. It looks
 * through all entries, including pages that aren't offered in the present surroundings.
 */
export function findSettingsPage(slug: string): SettingsPageEntry | undefined {
  return settingsPageRegistry.find((entry) => entry.slug === slug)
}

/** A stored value may be of an older version; what stands for no page leads to the first screen. */
export function normalizeSettingsPageSlug(stored: string): SettingsPageSlug | 'home' {
  // Lower case is enough because the slugs in the registry are written that way: " Chat " gives
  // "chat", while "skills" matches neither `skills.installed` nor `skills.catalog` and gives
  // "home". Availability isn't checked: "shortcuts" comes back unchanged even in VS Code, so
  // whoever opens the page has to compare it with the offered ones.
  return findSettingsPage(stored.trim().toLowerCase())?.slug ?? 'home'
}
