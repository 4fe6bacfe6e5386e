/*
 * Lets the user sort and hide the buttons of the rail. The choices are built from the ordered
 * surfaces and the hidden ids in the UI store, and each change is written straight back there, so
 * this component keeps no draft that could be lost on closing.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { useDeviceInfo } from '../../../runtime/platform'
import { narrowestForWalkthrough } from '../../../shell/context-panel/context-rail'
import { useUIStore } from '../../../shell/ui-store'
import { SortableChoicesDialog } from '../../../ui/sorting/sortable-choices-dialog'
import { railSurfaceLabel, useOrderedRailSurfaces } from './rail-surfaces'

/** Which panels have a button in the rail, and in which order. */
export function ContextRailConfigureDialog() {
  const { t } = useI18n()
  const { screenWidth } = useDeviceInfo()
  // The list includes hidden surfaces, or they could not be switched on again. The walkthrough is
  // left out only below its least width; a screen of exactly that width still offers it.
  const surfaces = useOrderedRailSurfaces().filter(({ mode }) => mode !== 'walkthrough' || screenWidth >= narrowestForWalkthrough)
  const isOpen = useUIStore((state) => state.isPanelChoiceOpen)
  const hiddenIds = useUIStore((state) => state.contextRailHiddenSurfaces)
  const { setPanelChoiceOpen, setContextRailSurfaceVisible, setContextRailHiddenSurfaces, setContextRailOrder } = useUIStore.getState()
  return (
    <SortableChoicesDialog
      open={isOpen}
      onOpenChange={(open) => setPanelChoiceOpen(open)}
      title={t('contextRail.configure.dialogTitle')}
      description={t('contextRail.configure.dialogDescription')}
      noneWarning={t('contextRail.configure.noneWarning')}
      choices={surfaces.map((surface) => ({
        id: surface.id,
        label: railSurfaceLabel(surface, t),
        isVisible: !hiddenIds.includes(surface.id),
      }))}
      onSort={(ids) => {
        // Panels that are not there now keep their place for when they come back.
        const absent = useUIStore.getState().contextRailOrder.filter((id) => !ids.includes(id))
        // With a stored order of a, x, b where x is absent, sorting to b, a stores b, a, x.
        // Without the absent ids the store would forget x.
        setContextRailOrder([...ids, ...absent])
      }}
      onVisibleChange={setContextRailSurfaceVisible}
      onShowAll={() => setContextRailHiddenSurfaces([])}
    />
  )
}
