import type { DragEndEvent } from '@dnd-kit/core'
import { useSortable } from '@dnd-kit/sortable'
import { CSS } from '@dnd-kit/utilities'
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { moveItem } from '../../shell/move-item'
import { Checkbox } from '../checkbox'
import { mergeClassNames } from '../class-names'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../dialogs/dialog'
import { Icon } from '../icons/icon'
import { LinkButton } from '../link-button'
import { SortableList } from './sortable-list'

type Choice = {
  id: string
  label: string
  isVisible: boolean
}

type ChoicesProps = {
  choices: readonly Choice[]
  /** What it means that nothing is chosen. */
  noneWarning: string
  onSort: (ids: string[]) => void
  onVisibleChange: (id: string, isVisible: boolean) => void
  onShowAll: () => void
}

type SortableChoicesDialogProps = ChoicesProps & {
  open: boolean
  onOpenChange: (open: boolean) => void
  title: string
  description: string
}

const arrowKeys = ['ArrowUp', 'ArrowDown', 'ArrowLeft', 'ArrowRight']

/** Which things show, and in which order. */
export function SortableChoicesDialog({ open, onOpenChange, title, description, ...choices }: SortableChoicesDialogProps) {
  const [isDragging, setDragging] = useState(false)
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen, details) => {
        // Escape puts back what is being dragged; the next one closes.
        if (isDragging && details.reason === 'escape-key') {
          details.cancel()
          details.allowPropagation()
          return
        }
        setDragging(false)
        onOpenChange(isOpen)
      }}
    >
      <DialogContent
        className="max-w-sm"
        onKeyDown={(event) => {
          if (isDragging && arrowKeys.includes(event.key)) event.preventBaseUIHandler()
        }}
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <Choices {...choices} onDraggingChange={setDragging} />
      </DialogContent>
    </Dialog>
  )
}

type DraggingProps = { onDraggingChange: (isDragging: boolean) => void }

function Choices({ choices, noneWarning, onSort, onVisibleChange, onShowAll, onDraggingChange }: ChoicesProps & DraggingProps) {
  const { t } = useI18n()
  const ids = choices.map(({ id }) => id)
  const end = ({ active, over }: DragEndEvent) => {
    onDraggingChange(false)
    if (!over) return
    const moved = moveItem(ids, ids.indexOf(String(active.id)), ids.indexOf(String(over.id)))
    if (moved !== ids) onSort([...moved])
  }
  return (
    <>
      <SortableList
        ids={ids}
        labelOf={(id) => choices.find((choice) => choice.id === id)?.label ?? ''}
        onDragStart={() => onDraggingChange(true)}
        onDragEnd={end}
        onDragCancel={() => onDraggingChange(false)}
      >
        <ul className="flex flex-col gap-1">
          {choices.map((choice) => (
            <ChoiceRow key={choice.id} {...choice} onChange={(isVisible) => onVisibleChange(choice.id, isVisible)} />
          ))}
        </ul>
      </SortableList>
      {choices.some(({ isVisible }) => !isVisible) && (
        <footer className="flex items-center gap-3">
          {choices.every(({ isVisible }) => !isVisible) && <p className="text-meta text-error">{noneWarning}</p>}
          <LinkButton className="ms-auto" onClick={onShowAll}>{t('contextRail.configure.showAll')}</LinkButton>
        </footer>
      )}
    </>
  )
}

function ChoiceRow({ id, label, isVisible, onChange }: Choice & { onChange: (isVisible: boolean) => void }) {
  const { t } = useI18n()
  const { setNodeRef, attributes, listeners, transform, transition, isDragging } = useSortable({ id })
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
      <label className="flex grow items-center gap-2.5 text-ui pointer-coarse:min-h-touch">
        <Checkbox checked={isVisible} onChange={onChange} />
        {label}
      </label>
    </li>
  )
}
