import {
  closestCenter, DndContext, type DragEndEvent, MeasuringStrategy, MouseSensor, TouchSensor, useSensor, useSensors,
} from '@dnd-kit/core'
import { SortableContext } from '@dnd-kit/sortable'
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useComposerInputStore } from '../../sessions/composer-input-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { useStartingMessage } from '../composer/submit/starting-drafts'
import { AddDraftStarterButton } from './add-starter'
import { DraftStarterChip, DraftStarterTrash, trashId } from './starter-chip'
import type { DraftStarterItem } from './starter-items'
import { adding, moving, removing } from './starter-lists'
import { useDraftStarters } from './use-draft-starters'

const measuring = { droppable: { strategy: MeasuringStrategy.Always } }
const byMouse = { activationConstraint: { distance: 8 } }
const byTouch = { activationConstraint: { delay: 200, tolerance: 6 } }

function submit({ submitText, ref }: DraftStarterItem): void {
  useComposerInputStore.getState().requestPresetSubmit(submitText, ref.type)
}

export function StarterRow() {
  const { t } = useI18n()
  const { global, project, pinnable, changeList, toggleShared } = useDraftStarters()
  const isMobile = useUIStore((state) => state.isMobile)
  const isStarting = useStartingMessage(useSessionUiStore((state) => state.newSessionDraft.draftId)) !== undefined
  const [isDragging, setDragging] = useState(false)
  const sensors = useSensors(useSensor(MouseSensor, byMouse), useSensor(TouchSensor, byTouch))
  const remove = ({ group, ref }: DraftStarterItem) => changeList(group, removing(ref))

  function drop({ active, over }: DragEndEvent): void {
    setDragging(false)
    const [dragged, other] = [active.id, over?.id].map((wanted) => [...global, ...project].find(({ id }) => id === wanted))
    if (dragged && over?.id === trashId) remove(dragged)
    else if (dragged && other?.group === dragged.group) changeList(dragged.group, moving(dragged.ref, other.ref))
  }

  const chips = (items: DraftStarterItem[]) => (
    <SortableContext items={items}>
      {items.map((item) => (
        <DraftStarterChip
          key={item.id}
          item={item}
          disabled={isStarting}
          onSubmit={submit}
          onRemove={isMobile ? undefined : remove}
          onToggleShared={isMobile || item.group === 'global' ? undefined : toggleShared}
        />
      ))}
    </SortableContext>
  )

  return (
    <DndContext
      sensors={sensors}
      collisionDetection={closestCenter}
      measuring={measuring}
      onDragStart={() => setDragging(true)}
      onDragCancel={() => setDragging(false)}
      onDragEnd={drop}
    >
      <ul
        aria-label={t('chat.draftStarters.label')}
        className={mergeClassNames(
          // Set like words, the chips wrap into rows of even length.
          '-m-1 text-center text-balance *:m-1 *:inline-flex *:align-top',
          // On a small screen the composer comes first.
          isMobile && 'max-h-[max(5.5rem,100dvh-29rem)] overflow-y-auto',
        )}
      >
        {chips(global)}
        {chips(project)}
        <li>
          {isMobile && isDragging ? (
            <DraftStarterTrash />
          ) : (
            <AddDraftStarterButton pinnable={pinnable} onAdd={({ group, ref }) => changeList(group, adding(ref))} />
          )}
        </li>
      </ul>
    </DndContext>
  )
}
