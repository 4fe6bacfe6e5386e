/*
 * Maps the short names in an identity's look to theme colors and icons. IdentityIcon looks them
 * up, so an identity with a key that is gone from here is drawn with the keyword color or the
 * branch icon.
 */
import type { IconName } from '../../ui/icons/icon'

// What an identity is told from others by, beside its name.

export const identityColors: Readonly<Record<string, string>> = {
  keyword: 'var(--syntax-keyword)',
  function: 'var(--syntax-function)',
  string: 'var(--syntax-string)',
  type: 'var(--syntax-type)',
  number: 'var(--syntax-number)',
  error: 'var(--status-error)',
  info: 'var(--status-info)',
}

export const identityIcons: Readonly<Record<string, IconName>> = {
  branch: 'git-branch',
  user: 'user',
  team: 'team',
  robot: 'robot-2',
  computer: 'computer',
  code: 'code',
  terminal: 'terminal',
  book: 'book',
  star: 'star',
  flask: 'flask',
  gift: 'gift',
  compass: 'compass-3',
  globe: 'global',
  shield: 'shield',
}

/**
 * Both are keys of the maps above, and they match what IdentityIcon falls back to.
 */
export const newIdentityLook = { color: 'keyword', icon: 'branch' }
/** The machine's own. */
export const globalIdentityLook = { color: 'info', icon: 'fingerprint' }
