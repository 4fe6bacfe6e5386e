import {
  closestCenter, DndContext, KeyboardSensor, MouseSensor, TouchSensor, useSensor, useSensors, type DndContextProps,
} from '@dnd-kit/core'
import { restrictToVerticalAxis } from '@dnd-kit/modifiers'
import { SortableContext, sortableKeyboardCoordinates, verticalListSortingStrategy } from '@dnd-kit/sortable'
import { useI18n } from '../../i18n/i18n-provider'
import { mouseDistance, touchHold, touchTolerance } from './drag-gesture'

// The way to let a short list be sorted; its rows call dnd-kit's `useSortable`. Every row pays for that and the library is big,
// so long lists and what the first screen draws use drag-gesture.ts instead.

type SortableListProps = Pick<DndContextProps, 'children' | 'modifiers' | 'onDragStart' | 'onDragEnd' | 'onDragCancel'> & {
  ids: string[]
  /** Names a row to screen readers while it moves. Left out, keys don't sort: for rows that have another use for Space and Enter. */
  labelOf?: (id: string) => string
}

/** Draws no element of its own around the rows. */
export function SortableList({ ids, labelOf, modifiers = [], children, ...handlers }: SortableListProps) {
  const { t } = useI18n()
  const keyboard = useSensor(KeyboardSensor, { coordinateGetter: sortableKeyboardCoordinates })
  const sensors = useSensors(
    useSensor(MouseSensor, { activationConstraint: { distance: mouseDistance } }),
    useSensor(TouchSensor, { activationConstraint: { delay: touchHold, tolerance: touchTolerance } }),
    labelOf && keyboard,
  )
  const tellPlace = (id: string | number, overId: string | number) => {
    const position = ids.indexOf(String(overId)) + 1
    return labelOf && t('contextRail.configure.position', { label: labelOf(String(id)), position, count: ids.length })
  }
  const accessibility: DndContextProps['accessibility'] = {
    announcements: {
      onDragStart: ({ active }) => tellPlace(active.id, active.id),
      onDragOver: ({ active, over }) => (over ? tellPlace(active.id, over.id) : undefined),
      onDragEnd: ({ active, over }) => (over ? tellPlace(active.id, over.id) : t('contextRail.configure.dragCancelled')),
      onDragCancel: () => t('contextRail.configure.dragCancelled'),
    },
    screenReaderInstructions: { draggable: labelOf ? t('contextRail.configure.dragInstructions') : '' },
  }
  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      modifiers={[restrictToVerticalAxis, ...modifiers]}
      accessibility={accessibility}
      {...handlers}
    >
      <SortableContext items={ids} strategy={verticalListSortingStrategy}>{children}</SortableContext>
    </DndContext>
  )
}
