/*
 * Gathers the texts of the settings sections into one flat object and adds a few of its own. The
 * sections are imported by name and then spread, so a new one needs both steps: with the import
 * alone, its keys would not be in the result. Several names, such as notifications, projects,
 * routing and sessions, also exist one folder up for other parts of the interface; the ones meant
 * here come from the settings folder. Agent and agents are two different modules, as are skills
 * and skillsCatalog.
 */
import { about } from './settings/about'
import { agent } from './settings/agent'
import { agents } from './settings/agents'
import { appearance } from './settings/appearance'
import { behavior } from './settings/behavior'
import { chat } from './settings/chat'
import { commands } from './settings/commands'
import { desktop } from './settings/desktop'
import { extensions } from './settings/extensions'
import { general } from './settings/general'
import { git } from './settings/git'
import { integrations } from './settings/integrations'
import { isolatedSpaces } from './settings/isolated-spaces'
import { itemKit } from './settings/item-kit'
import { magicPrompts } from './settings/magic-prompts'
import { mcp } from './settings/mcp'
import { notifications } from './settings/notifications'
import { opencodeProgram } from './settings/opencode-program'
import { passkeys } from './settings/passkeys'
import { plugins } from './settings/plugins'
import { projects } from './settings/projects'
import { providers } from './settings/providers'
import { remoteInstances } from './settings/remote-instances'
import { retention } from './settings/retention'
import { routing } from './settings/routing'
import { screen } from './settings/screen'
import { searchIndex } from './settings/search-index'
import { sessions } from './settings/sessions'
import { shortcuts } from './settings/shortcuts'
import { skillsCatalog } from './settings/skills-catalog'
import { skills } from './settings/skills'
import { snippets } from './settings/snippets'
import { themeImport } from './settings/theme-import'
import { tunnel } from './settings/tunnel'
import { usage } from './settings/usage'
import { variablesCommand } from './settings/variables-command'
import { webSearch } from './settings/web-search'

/**
 * The order of the spreads matters only where keys collide: the later text wins, and those written
 * out here win over every section. A key's prefix does not tell where its text is kept. The title
 * and description under opencodeCli.restart come from opencodeProgram, while the question and the
 * warnings under the same prefix stand below. For running sessions the caller needs two keys: one
 * session takes the text without a number, and three give "3 sessions are at work. They will be
 * stopped."
 */
export const settings = {
  ...about,
  ...agent,
  ...agents,
  ...appearance,
  ...behavior,
  ...chat,
  ...commands,
  ...desktop,
  ...extensions,
  ...general,
  ...git,
  ...integrations,
  ...isolatedSpaces,
  ...itemKit,
  ...magicPrompts,
  ...mcp,
  ...notifications,
  ...opencodeProgram,
  ...passkeys,
  ...plugins,
  ...projects,
  ...providers,
  ...remoteInstances,
  ...retention,
  ...routing,
  ...screen,
  ...searchIndex,
  ...sessions,
  ...shortcuts,
  ...skillsCatalog,
  ...skills,
  ...snippets,
  ...themeImport,
  ...tunnel,
  ...usage,
  ...variablesCommand,
  ...webSearch,
  'settings.common.infoAria': 'More information',

  'settings.morvalen.opencodeCli.actions.restartingOpenCode': 'Restarting OpenCode…',
  'settings.morvalen.opencodeCli.actions.restart': 'Restart',
  'settings.morvalen.opencodeCli.refresh.running': 'Refreshing configuration…',
  'settings.morvalen.opencodeCli.refresh.waiting': 'Waiting for OpenCode… (attempt {attempt})',
  'settings.morvalen.opencodeCli.refresh.failed': 'OpenCode refresh failed. Please retry.',
  'settings.morvalen.opencodeCli.refresh.notBegun': 'Failed to reload configuration. Please try again.',
  'settings.morvalen.opencodeCli.restart.question': 'Restart OpenCode?',
  'settings.morvalen.opencodeCli.restart.atWork.one': 'A session is at work. It will be stopped.',
  'settings.morvalen.opencodeCli.restart.atWork.many': '{count} sessions are at work. They will be stopped.',
  'settings.morvalen.opencodeCli.restart.external': 'This OpenCode was not started by Morvalen. Restart it yourself to apply the changes.',
  'settings.morvalen.opencodeCli.restart.restartFailed': 'OpenCode could not be restarted',
  'settings.morvalen.opencodeCli.restart.programFailed': 'This OpenCode can’t be used',
  'settings.commands.agentSelector.notSelected': 'Choose an agent',
} as const
