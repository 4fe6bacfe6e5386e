/*
 * Shows the current scope with its count on a button, and opens a menu with the scopes that can be
 * chosen instead. It holds no choice of its own: the chosen value goes out through
 * `onScopeChange`, and the button changes once the parent passes another `scope`.
 */
import type { SourceControlContext } from '../contract/source-control'
import type { TranslationKey } from '../i18n/translate'
import { useI18n } from '../i18n/i18n-provider'
import { Button } from '../ui/button'
import { Icon } from '../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../ui/popups/dropdown-menu'
import { reviewScopes, type ReviewCounts, type ReviewScope } from './review-scopes'

/**
 * The Record type demands a label for each scope, so a new entry in `reviewScopes` doesn't compile
 * until it has one here.
 */
const labels: Record<ReviewScope, TranslationKey> = {
  working: 'diffView.scope.changed',
  staged: 'diffView.scope.staged',
  turn: 'diffView.scope.lastTurn',
  branch: 'diffView.scope.branch',
  commit: 'commitComparison.mode',
  pr: 'diffView.scope.pull',
}

/**
 * Undefined becomes a sign for counting, null passes through and React draws nothing for it, and 0
 * is drawn as 0.
 */
const write = (count: number | null | undefined) => (count === undefined ? '…' : count)

type ScopeSelectorProps = {
  scope: ReviewScope
  /**
   * The menu goes by keys, not values: `{ working: 3, pr: undefined }` offers working with 3 and
   * pr with …, but not staged.
   */
  counts: ReviewCounts
  provider?: SourceControlContext['provider']
  onScopeChange: (scope: ReviewScope) => void
}

/** Which changes are shown, and how many there are elsewhere. */
export function ScopeSelector({ scope, counts, provider, onScopeChange }: ScopeSelectorProps) {
  const { t } = useI18n()
  const labelOf = (known: ReviewScope) => t(labels[known], provider && { provider })
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button
          variant="ghost"
          size="sm"
          aria-label={t('diffView.scope.selectorAria', { scope: labelOf(scope) })}
          className="gap-1 px-2 text-foreground"
        >
          {labelOf(scope)} <span className="text-muted-foreground tabular-nums">{write(counts[scope])}</span>
          <Icon name="arrow-down-s" className="text-muted-foreground" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start" className="w-52">
        <DropdownMenuRadioGroup value={scope} onValueChange={(value) => onScopeChange(value as ReviewScope)}>
          {reviewScopes
            .filter((known) => known in counts)
            .map((known) => (
              <DropdownMenuRadioItem key={known} value={known} closeOnClick>
                <span className="flex-1">{labelOf(known)}</span>
                <span className="text-muted-foreground tabular-nums">{write(counts[known])}</span>
              </DropdownMenuRadioItem>
            ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
