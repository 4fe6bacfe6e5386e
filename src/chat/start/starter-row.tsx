/*
 * Draws the starters as a wrapping row of chips with an add button at its end, and turns what the
 * user does to them into list changes. The lists come from useDraftStarters; removals, moves and
 * additions go back through its changeList, each with a change built in starter-lists. Picking a
 * chip asks the composer to submit the item's text. On touch-only devices the chips carry no
 * remove or share action, and the trash takes the add button's place during a drag.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { useComposerInputStore } from '../../sessions/drafts/composer-input-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { lateModule, useLateModule } from '../../ui/late-module'
import { useStartingMessage } from '../outbox/outbox'
import { AddDraftStarterButton } from './add-starter'
import { DraftStarterChip, DraftStarterTrash } from './starter-chip'
import { type DraftStarterItem, trashId } from './starter-items'
import { adding, moving, removing } from './starter-lists'
import { useDraftStarters } from './use-draft-starters'

/**
 * Loaded apart from the row: until it is there the chips can be clicked but not dragged.
 */
const lateDrags = lateModule(() => import('./drag-starters'))

function submit({ submitText }: DraftStarterItem): void {
  useComposerInputStore.getState().requestPresetSubmit(submitText, { takesWords: true })
}

export function StarterRow() {
  const { t } = useI18n()
  const { global, project, present, changeList, toggleShared } = useDraftStarters()
  const isMobile = useUIStore((state) => state.isMobile)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const isStarting = useStartingMessage(useSessionUiStore((state) => state.newSessionDraft.draftId)) !== undefined
  const [isDragging, setDragging] = useState(false)
  const rowRef = useRef<HTMLUListElement>(null)
  const remove = ({ group, ref }: DraftStarterItem) => changeList(group, removing(ref))

  // An effect event, so a drop works on the lists of the latest render although the watcher below
  // is set up again only when drags changes.
  const drop = useEffectEvent((draggedId: string, overId: string | null) => {
    setDragging(false)
    // An overId of null or of the trash matches no item, which leaves other undefined.
    const [dragged, other] = [draggedId, overId].map((wanted) => [...global, ...project].find(({ id }) => id === wanted))
    // Chips move only within their group. A shared and a personal chip are both in 'project', but
    // moving needs the two refs in the same list and otherwise returns it as it is.
    if (dragged && overId === trashId) remove(dragged)
    else if (dragged && other?.group === dragged.group) changeList(dragged.group, moving(dragged.ref, other.ref))
  })
  const drags = useLateModule(lateDrags)
  useEffect(
    () => drags?.watchStarterDrags(rowRef.current!, { onStart: () => setDragging(true), onEnd: (id, overId) => drop(id, overId) }),
    [drags],
  )

  const chipOf = (item: DraftStarterItem) => (
    <DraftStarterChip
      key={item.id}
      item={item}
      disabled={isStarting}
      onSubmit={submit}
      onRemove={hasTouchOnlyPointer ? undefined : remove}
      onToggleShared={hasTouchOnlyPointer || item.group === 'global' ? undefined : toggleShared}
    />
  )

  return (
    <ul
      ref={rowRef}
      aria-label={t('chat.draftStarters.label')}
      className={mergeClassNames(
        // Set like words, the chips wrap into rows of even length.
        '-m-1 text-center text-balance *:m-1 *:inline-flex *:align-top',
        // On a small screen the composer comes first.
        isMobile && 'max-h-[max(5.5rem,100dvh-29rem)] overflow-y-auto',
      )}
    >
      {[...global, ...project].map(chipOf)}
      <li>
        {hasTouchOnlyPointer && isDragging ? (
          <DraftStarterTrash />
        ) : (
          <AddDraftStarterButton present={present} onAdd={({ group, ref }) => changeList(group, adding(ref))} />
        )}
      </li>
    </ul>
  )
}
