/*
 * Draws theme candidates as a grid of cards with a name, remarks and, for a ready one, a preview.
 * It keeps no state of its own: what is selected, installed or locked comes in through props, and
 * a choice goes back out through onToggle as the candidate's key. The status of a candidate
 * decides what its card may show, since theme, isMended and leftOut are read from ready ones
 * alone.
 */
import { formatList } from '../../../../i18n/format-list'
import { useI18n } from '../../../../i18n/i18n-provider'
import type { ReadyTheme, ThemeCandidate } from '../../../../theme/editor-themes/theme-candidates'
import { Checkbox } from '../../../../ui/checkbox'
import { mergeClassNames } from '../../../../ui/class-names'
import { Icon } from '../../../../ui/icons/icon'
import { ThemePreview } from './theme-preview'

type CandidateListProps = {
  candidates: readonly ThemeCandidate[]
  isInstalled: (candidate: ThemeCandidate) => boolean
  /**
   * Holds the keys of candidates, the same ones that onToggle reports.
   */
  selected: ReadonlySet<string>
  isBusy: boolean
  /** Left out where there is nothing to choose from. */
  onToggle?: (key: string) => void
}

/** Each theme as it would look, with what is to know before it is kept. */
export function CandidateList({ candidates, ...state }: CandidateListProps) {
  // The second column needs a second card: has-[li+li] matches once one li follows another, so a
  // lone theme keeps the full width.
  return (
    <ul className="grid gap-3 sm:has-[li+li]:grid-cols-2">
      {candidates.map((candidate) => (
        <CandidateCard key={candidate.key} candidate={candidate} {...state} />
      ))}
    </ul>
  )
}

function CandidateCard({
  candidate,
  isInstalled,
  selected,
  isBusy,
  onToggle,
}: Omit<CandidateListProps, 'candidates'> & { candidate: ThemeCandidate }) {
  const { t } = useI18n()
  const { key, name } = candidate
  const isOwned = isInstalled(candidate)
  // Falsy without onToggle, for a theme that could not be read, and for one that is installed. The
  // card's click and the checkbox both depend on it, and it also tells TypeScript that onToggle is
  // defined there.
  const canBeChosen = onToggle && candidate.status === 'ready' && !isOwned
  return (
    <li
      className={mergeClassNames(
        'flex flex-col overflow-hidden rounded-lg border border-border',
        selected.has(key) && 'border-primary ring ring-primary',
      )}
      onClick={() => canBeChosen && !isBusy && onToggle(key)}
    >
      {candidate.status === 'ready' && <ThemePreview theme={candidate.theme} />}
      <div className="flex grow items-start gap-2.5 border-t border-border px-3 py-2">
        {canBeChosen && (
          <span className="flex h-5 items-center">
            <Checkbox checked={selected.has(key)} disabled={isBusy} ariaLabel={name} onChange={() => onToggle(key)} />
          </span>
        )}
        {isOwned && <Icon name="check" className="mt-0.5 text-success" />}
        <div className="flex min-w-0 flex-col gap-0.5">
          <span className="truncate font-medium">
            <bdi>{name}</bdi>
          </span>
          {candidate.status === 'invalid' && <span className="text-meta text-error">{t('settings.themeImport.error.invalid')}</span>}
          {isOwned && <span className="text-meta text-success">{t('settings.themeImport.installed')}</span>}
          {candidate.status === 'ready' && !isOwned && (
            <span className="text-meta text-muted-foreground">
              {t(`settings.appearance.themeMode.${candidate.theme.metadata.variant}`)}
            </span>
          )}
          {candidate.status === 'ready' && <Notes {...candidate} />}
        </div>
      </div>
    </li>
  )
}

const mostNamed = 6

function Notes({ isMended, leftOut }: Pick<ReadyTheme, 'isMended' | 'leftOut'>) {
  const { t } = useI18n()
  // With 8 entries left out, six are named and '…' follows as the seventh item; with exactly 6
  // there is no '…'.
  const names = leftOut.slice(0, mostNamed).map((entry) => t('settings.themeImport.leftOutEntry', entry))
  if (leftOut.length > mostNamed) names.push('…')
  return (
    <>
      {isMended && <span className="text-meta text-info">{t('settings.themeImport.mended')}</span>}
      {leftOut.length > 0 && (
        <span className="text-meta wrap-anywhere text-warning">{t('settings.themeImport.leftOut', { names: formatList(names) })}</span>
      )}
    </>
  )
}
