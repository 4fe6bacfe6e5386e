/*
 * Lets the user drag the rail's panels into another order and tick which of them show. Both go
 * straight into the UI store, so closing the dialog neither saves nor discards anything. The
 * dialog itself holds only whether a row is being dragged, which the list reports upwards, because
 * Escape and the arrow keys belong to the drag for that time. The rows get their order and ticks
 * back from the store.
 */
import type { DragEndEvent } from '@dnd-kit/core'
import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { moveItem } from '../../shell/move-item'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { LinkButton } from '../../ui/link-button'
import { SettingsCheckboxRow } from '../../ui/settings/settings-choice-row'
import { SortableList } from '../../ui/sortable-list'
import { railSurfaceLabel, useOrderedRailSurfaces } from './rail-surfaces'

type ContextRailConfigureDialogProps = { open: boolean; onOpenChange: (open: boolean) => void }

const arrowKeys = ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']

/** Which panels have a button in the rail, and in which order. */
export function ContextRailConfigureDialog({ open, onOpenChange }: ContextRailConfigureDialogProps) {
  const { t } = useI18n()
  const [isDragging, setDragging] = useState(false)
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen, details) => {
        // Escape puts back what is being dragged; the next one closes.
        if (isDragging && details.reason === 'escape-key') {
          // Cancelling keeps the dialog open, and letting the key event travel on allows the drag
          // to hear of it. Without the second call Escape could end neither.
          details.cancel()
          details.allowPropagation()
          return
        }
        // However else the dialog closes, the drag counts as over. Otherwise the first Escape
        // after reopening would be taken for one that ends a drag.
        setDragging(false)
        onOpenChange(isOpen)
      }}
    >
      <DialogContent
        className="max-w-sm"
        onKeyDown={(event) => {
          // With the keyboard, arrows move the dragged row. This holds back only the dialog's own
          // handling of them; the event itself goes on.
          if (isDragging && arrowKeys.includes(event.key)) event.preventBaseUIHandler()
        }}
      >
        <DialogHeader>
          <DialogTitle>{t('contextRail.configure.dialogTitle')}</DialogTitle>
          <DialogDescription>{t('contextRail.configure.dialogDescription')}</DialogDescription>
        </DialogHeader>
        <SurfaceList onDraggingChange={setDragging} />
      </DialogContent>
    </Dialog>
  )
}

function SurfaceList({ onDraggingChange }: { onDraggingChange: (isDragging: boolean) => void }) {
  const { t } = useI18n()
  const surfaces = useOrderedRailSurfaces()
  const hiddenIds = useUIStore((state) => state.contextRailHiddenSurfaces)
  // Taken from the state without subscribing, as only the values above should cause a new drawing.
  const { setContextRailSurfaceVisible, setContextRailHiddenSurfaces, setContextRailOrder } = useUIStore.getState()
  const ids = surfaces.map(({ id }) => id)
  // Ids are unique, so at most one label is joined. An unknown id gives an empty text instead of
  // an error.
  const labelOf = (id: string) => surfaces.filter((surface) => surface.id === id).map((surface) => railSurfaceLabel(surface, t)).join()

  // Reports the end before anything else, so that the early return below can't leave the dialog
  // believing in a drag.
  const end = ({ active, over }: DragEndEvent) => {
    onDraggingChange(false)
    // Dropped over no row: the order stays as it was.
    if (!over) return
    const moved = moveItem(ids, ids.indexOf(String(active.id)), ids.indexOf(String(over.id)))
    // Panels that are not there now keep their place for when they come back.
    const absent = useUIStore.getState().contextRailOrder.filter((id) => !ids.includes(id))
    // Compares the lists by identity: nothing is written when moveItem returns the same one.
    // Absent panels go behind the present ones in their stored order. With a, x, b stored, x
    // absent and b moved before a, the result is b, a, x.
    if (moved !== ids) setContextRailOrder([...moved, ...absent])
  }

  // Counts only the panels listed here, so the warning appears once all of these are hidden,
  // whatever else the store holds. The button empties the whole list of hidden ones, absent panels
  // included.
  const hiddenCount = ids.filter((id) => hiddenIds.includes(id)).length
  return (
    <>
      <SortableList
        ids={ids}
        labelOf={labelOf}
        onDragStart={() => onDraggingChange(true)}
        onDragEnd={end}
        onDragCancel={() => onDraggingChange(false)}
      >
        <ul className="flex flex-col gap-1">
          {surfaces.map((surface) => (
            <RailConfigureRow
              key={surface.id}
              surfaceId={surface.id}
              label={railSurfaceLabel(surface, t)}
              checked={!hiddenIds.includes(surface.id)}
              onChange={(isVisible) => setContextRailSurfaceVisible(surface.id, isVisible)}
            />
          ))}
        </ul>
      </SortableList>
      {hiddenCount > 0 && (
        <footer className="flex items-center gap-3">
          {hiddenCount === ids.length && <p className="text-meta text-error">{t('contextRail.configure.noneWarning')}</p>}
          <LinkButton className="ms-auto" onClick={() => setContextRailHiddenSurfaces([])}>
            {t('contextRail.configure.showAll')}
          </LinkButton>
        </footer>
      )}
    </>
  )
}

type RailConfigureRowProps = { surfaceId: string; label: string; checked: boolean; onChange: (checked: boolean) => void }

function RailConfigureRow({ surfaceId, label, checked, onChange }: RailConfigureRowProps) {
  const { t } = useI18n()
  // The id must be one of those given to SortableList. The ref is on the whole row, so that all of
  // it moves, while the listeners are on the handle alone, so that using the checkbox starts no
  // drag. Of the transform only the shift is applied, not the scaling, which would distort the
  // row.
  const { setNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({ id: surfaceId })
  return (
    <li
      ref={setNodeRef}
      className={mergeClassNames('flex min-h-8 items-center gap-2 rounded-md bg-elevated', isDragging && 'relative z-10 opacity-60')}
      style={{ transform: CSS.Translate.toString(transform), transition }}
    >
      <button
        type="button"
        aria-label={t('contextRail.configure.reorder', { label })}
        className="grid size-6 cursor-grab touch-none place-items-center rounded-md text-muted-foreground hover:bg-hover active:cursor-grabbing"
        {...attributes}
        {...listeners}
      >
        <Icon name="draggable" />
      </button>
      <SettingsCheckboxRow
        className="grow"
        settingsItem={`layout.context-rail.surface.${surfaceId}`}
        label={label}
        ariaLabel={label}
        checked={checked}
        onChange={onChange}
      />
    </li>
  )
}
