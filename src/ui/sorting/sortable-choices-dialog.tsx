/*
 * Lets somebody sort choices and tick which of them show, inside a dialog. Neither the order nor
 * the ticks are kept here: both arrive in `choices` and each change goes out through a callback,
 * so the owner has to pass the changed choices back in. The dialog takes its own props and hands
 * the rest on to the list.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { moveItem } from '../../shell/move-item'
import { ScopeChip } from '../badges'
import { Checkbox } from '../checkbox'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../dialogs/dialog'
import { LinkButton } from '../link-button'
import { SortableList, SortHandle } from './sortable-list'

type Choice = {
  id: string
  label: string
  isVisible: boolean
  /** Where it comes from. */
  badge?: string
}

type ChoicesProps = {
  choices: readonly Choice[]
  /** What it means that nothing is chosen. */
  noneWarning: string
  /**
   * Gets the whole new order, hidden choices included.
   */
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

/** Which things show, and in which order. */
export function SortableChoicesDialog({ open, onOpenChange, title, description, ...choices }: SortableChoicesDialogProps) {
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-w-sm">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <Choices {...choices} />
      </DialogContent>
    </Dialog>
  )
}

function Choices({ choices, noneWarning, onSort, onVisibleChange, onShowAll }: ChoicesProps) {
  const { t } = useI18n()
  // Hidden choices keep their place in the order. The list reports two ids, which become indexes
  // below: `a` dropped on `c` in a, b, c calls moveItem(ids, 0, 2).
  const ids = choices.map(({ id }) => id)
  // With one of three choices hidden the footer has only the link; with all three hidden the
  // warning joins it. An empty list gets no footer, as `some` is false for it.
  return (
    <>
      <SortableList
        role="list"
        className="flex flex-col gap-1"
        ids={ids}
        labelOf={(id) => choices.find((choice) => choice.id === id)?.label ?? ''}
        onSort={(id, overId) => onSort(moveItem(ids, ids.indexOf(id), ids.indexOf(overId)))}
      >
        {choices.map((choice) => (
          <ChoiceRow key={choice.id} {...choice} onChange={(isVisible) => onVisibleChange(choice.id, isVisible)} />
        ))}
      </SortableList>
      {choices.some(({ isVisible }) => !isVisible) && (
        <footer className="flex items-center gap-3">
          {choices.every(({ isVisible }) => !isVisible) && <p className="text-meta text-error">{noneWarning}</p>}
          <LinkButton className="ms-auto" onClick={onShowAll}>
            {t('contextRail.configure.showAll')}
          </LinkButton>
        </footer>
      )}
    </>
  )
}

/**
 * `data-sortable` is how the list finds the row and its id. As the row has a handle, a press on
 * the label starts no drag.
 */
function ChoiceRow({ id, label, isVisible, badge, onChange }: Choice & { onChange: (isVisible: boolean) => void }) {
  const { t } = useI18n()
  return (
    <div role="listitem" data-sortable={id} className="flex min-h-8 items-center gap-2 rounded-md bg-elevated">
      <SortHandle label={t('contextRail.configure.reorder', { label })} />
      <label className="flex grow items-center gap-2.5 text-ui pointer-coarse:min-h-touch">
        <Checkbox checked={isVisible} onChange={onChange} />
        {label}
      </label>
      {badge && <ScopeChip className="me-2">{badge}</ScopeChip>}
    </div>
  )
}
