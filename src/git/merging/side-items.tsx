import type { ChangedFile, ConflictSide } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { changedFileBasename } from '../../lib/paths'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuLabel } from '../../ui/popups/dropdown-menu'

type SideItemsProps = { file: ChangedFile; names: Record<ConflictSide, string>; onChoose: (side: ConflictSide) => void }

/** In the menu of a file in conflict: the side that it is resolved for. */
export function SideItems({ file, names, onChoose }: SideItemsProps) {
  const { t } = useI18n()
  // A submodule has files of its own: only there can somebody tell which commit has all that both sides need.
  if (file.nested && !file.isEmpty) {
    return (
      <DropdownMenuLabel className="max-w-72 font-normal wrap-anywhere">
        {t('gitView.side.submodule', { path: changedFileBasename(file.path) })}
      </DropdownMenuLabel>
    )
  }
  const use = file.nested ? 'gitView.side.use' : 'gitView.side.useInConflict'
  return (['current', 'incoming'] as const).map((side) => (
    <DropdownMenuItem key={side} onSelect={() => onChoose(side)}>
      <Icon name={file.missingIn === side ? 'delete-bin' : 'file'} />
      {t(file.missingIn === side ? 'gitView.side.delete' : use, { side: names[side] })}
    </DropdownMenuItem>
  ))
}
