import type { TextDirection } from '../../i18n/locales'
import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon-sprite'
import type { ContextZone } from './context-surfaces'

/** The side on which people see a zone: the whole window is mirrored where text runs from right to left. */
function sideSeen(zone: ContextZone, direction: TextDirection): ContextZone {
  if (direction === 'ltr' || zone === 'bottom') return zone
  return zone === 'left' ? 'right' : 'left'
}

export function zoneLabelKey(zone: ContextZone, direction: TextDirection): TranslationKey {
  return `contextPanel.zone.${sideSeen(zone, direction)}`
}

export const zoneIcons: Record<ContextZone, IconName> = { left: 'layout-left', right: 'layout-right', bottom: 'layout-bottom' }

/** The words of a menu item that moves a surface there, and with it all of its tabs. */
export function moveToZoneKey(zone: ContextZone, direction: TextDirection, hasSeveralTabs = false): TranslationKey {
  const side = sideSeen(zone, direction)
  // Written out: all texts that begin as one of these come with the first screen.
  return hasSeveralTabs ? `contextPanel.moveAllTo.${side}` : `contextPanel.moveTo.${side}`
}
