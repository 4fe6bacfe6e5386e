/*
 * Translates the icon names stored with actions into icons of the interface, with the usual one
 * for a missing or unknown name.
 */
import type { IconName } from '../../ui/icons/icon'

/** What an action can look like, by the name that its project stores. */
export const actionIcons = {
  play: 'play',
  build: 'hammer',
  lint: 'checkbox-circle',
  terminal: 'terminal-box',
  tools: 'tools',
  bug: 'bug',
  flask: 'flask',
  rocket: 'rocket',
  code: 'code',
  server: 'server',
  branch: 'git-branch',
  search: 'search',
  settings: 'settings-3',
  brain: 'brain-ai-3',
  stack: 'stack',
  robot: 'robot-2',
  command: 'command',
  file: 'file-text',
} as const satisfies Record<string, IconName>

export type ActionIconName = keyof typeof actionIcons

export const usualActionIcon = 'play'

/**
 * Looks at own keys only: with `in`, a stored name such as "toString" would pass and lead to a
 * function instead of an icon.
 */
export function isActionIcon(name: string | undefined): name is ActionIconName {
  return name !== undefined && Object.hasOwn(actionIcons, name)
}

export function actionIcon({ icon }: { icon?: string }): IconName {
  return actionIcons[isActionIcon(icon) ? icon : usualActionIcon]
}
