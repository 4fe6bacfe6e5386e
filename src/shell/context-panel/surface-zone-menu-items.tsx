/*
 * Lists the zones where a surface is not docked now, and docks it in the one that is picked.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { DropdownMenuItem } from '../../ui/popups/dropdown-menu'
import { Icon } from '../../ui/icons/icon'
import { contextZones, zoneOfSurface, type ContextSurfaceMode, type ContextZone } from './context-surfaces'
import { useUIStore } from '../ui-store'
import { dockSurface } from './dock-surface'
import { moveToZoneKey, zoneIcons } from './zone-labels'

type SurfaceZoneMenuItemsProps = { mode: ContextSurfaceMode; hasSeveralTabs?: boolean; onMoved?: (zone: ContextZone) => void }

/** Menu items that dock a surface in one of the other zones: what dragging does, for everybody who can't drag. */
export function SurfaceZoneMenuItems({ mode, hasSeveralTabs, onMoved }: SurfaceZoneMenuItemsProps) {
  // `direction` changes only the words: from right to left, the item for `left` names the right
  // side, yet `dockSurface` still gets `left`.
  const { t, direction } = useI18n()
  const current = useUIStore((state) => zoneOfSurface(state.contextSurfaceZones, mode))
  return contextZones
    .filter((zone) => zone !== current)
    .map((zone) => (
      <DropdownMenuItem
        key={zone}
        onSelect={async () => {
          // Docking is awaited, so `onMoved` runs only after a truthy answer; otherwise the caller
          // hears nothing.
          if (await dockSurface(mode, zone)) onMoved?.(zone)
        }}
      >
        <Icon name={zoneIcons[zone]} />
        {t(moveToZoneKey(zone, direction, hasSeveralTabs))}
      </DropdownMenuItem>
    ))
}
