/*
 * Builds a dropdown menu that offers, for each hunk of a patch, the actions its staged state
 * allows, and hands the chosen one back to the caller as a hunk index and an action. Icons, labels
 * and the choice of actions come from the tables of the button bar, so the two can't drift apart.
 * No state is held here: whether a hunk is busy is asked of the caller on each render.
 */
import { createPortal } from 'react-dom'
import { firstChangedLine } from '../../kit/diffs/patch-text'
import type { HunkAction } from '../../contract/git-hunks'
import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'
import { splitPatch } from '../diff/patch-file-diff'
import { hunkActionLooks, listHunkActions } from './hunk-action-bar'

type HunkItemsProps = {
  patch: string
  isStaged: boolean
  busyAt: (index: number) => HunkAction | undefined
  onAction: (index: number, action: HunkAction) => void
}

/** For fingers: what can be done with each part of a file's change. Their buttons would hide three lines of each part. */
export function HunkMenu({
  place,
  ...items
}: HunkItemsProps & { /** Without one it stands above the lines. */ place: HTMLElement | null }) {
  const { t } = useI18n()
  const menu = (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="more-2" label={t('diffView.hunk.menu')} className="size-touch" iconClassName="size-3.5" />
      </DropdownMenuTrigger>
      <DropdownMenuContent>
        <HunkItems {...items} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
  return place ? createPortal(menu, place) : <div className="flex justify-end">{menu}</div>
}

function HunkItems({ patch, isStaged, busyAt, onAction }: HunkItemsProps) {
  const { t } = useI18n()
  // The index counts from 0 within this very patch and goes back to the caller unchanged; only the
  // label adds 1. An unstaged patch with two hunks gives four items, keyed "0 revert", "0 stage",
  // "1 revert" and "1 stage".
  return splitPatch(patch).hunks.flatMap((hunk, index) =>
    listHunkActions(isStaged).map((action) => {
      const { icon, label } = hunkActionLooks[action]
      // Any action running on a hunk disables all items of that hunk, not just its own.
      return (
        <DropdownMenuItem key={`${index} ${action}`} disabled={busyAt(index) !== undefined} onSelect={() => onAction(index, action)}>
          <Icon name={icon} />
          {t(label, { index: index + 1 })}
          <span className="ms-auto ps-4 text-muted-foreground tabular-nums">
            {t('diffView.hunk.line', { line: firstChangedLine(hunk) ?? 1 })}
          </span>
        </DropdownMenuItem>
      )
    }),
  )
}
