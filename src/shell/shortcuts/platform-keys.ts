import { isDesktopShell } from '../../runtime/platform'
import type { ShortcutModifier } from './binding'

/** Asked for every binding at every key. */
let known = { platform: '', isApple: false }

export function isApplePlatform(): boolean {
  const platform = globalThis.navigator?.platform || globalThis.navigator?.userAgent || ''
  if (platform !== known.platform) known = { platform, isApple: /mac|iphone|ipad|ipod/i.test(platform) }
  return known.isApple
}

/**
 * What counts as "mod" here. Browsers on Apple systems keep many Command keys for themselves, so Control does as well there;
 * in a window of our own it stays free for other uses.
 */
export function primaryModifierKeys(): ('meta' | 'control')[] {
  if (!isApplePlatform()) return ['control']
  return isDesktopShell() ? ['meta'] : ['meta', 'control']
}

/** The names under which key events report a modifier, in lower case. */
export function keysOfModifier(modifier: ShortcutModifier): string[] {
  if (modifier === 'mod') return primaryModifierKeys()
  if (modifier === 'ctrl') return ['control']
  return modifier === 'super' ? ['meta', 'os'] : [modifier]
}
