/*
 * Draws the bar of the changes: the choice of scope and a picker first, then a menu of drawing
 * choices and the buttons for these changes. Scope, files and counts come from the parent, and a
 * new scope goes back through `onScopeChange`, while the two drawing choices are read from and
 * written to shared stores. The bar measures itself to decide whether the buttons have room for
 * names.
 */
import { useMemo, useRef, type ReactNode, type Ref } from 'react'
import type { SourceControlContext } from '../contract/source-control'
import { DiffCountsText } from '../kit/diffs/diff-counts'
import { useI18n } from '../i18n/i18n-provider'
import { useUIStore } from '../shell/ui-store'
import { IconButton } from '../ui/icon-button'
import { PanelToolbar } from '../ui/panel-toolbar'
import { DropdownMenu, DropdownMenuCheckboxItem, DropdownMenuContent, DropdownMenuTrigger } from '../ui/popups/dropdown-menu'
import type { ReviewFile } from './files/review-files'
import { useReviewChoicesStore } from '../kit/diffs/review-choices-store'
import type { ReviewCounts, ReviewScope } from './review-scopes'
import { ScopeSelector } from './scope-selector'
import { toolbarButtons, type ToolbarPlace } from './toolbar-buttons'
import { useWidth } from './use-width'

/**
 * `place` is spread into each toolbar button as it stands. The `controls` ref gets an empty span,
 * which this bar itself never fills.
 */
type ReviewToolbarProps = {
  scope: ReviewScope
  counts: ReviewCounts
  files: readonly ReviewFile[]
  onScopeChange: (scope: ReviewScope) => void
  place: ToolbarPlace
  /** Says what is compared with. */
  picker: ReactNode
  /** Where the repository has its pull requests. */
  provider?: SourceControlContext['provider']
  /** For controls of the list below. */
  controls: Ref<HTMLSpanElement>
}

/** In pixels. In a narrower panel signs stand for the last buttons. */
const leastForNames = 480

/**
 * `label` is also the React key in `ChoicesMenu`, so two choices must not share one.
 */
type Choice = { label: string; isOn: boolean; toggle: () => void }

/** Which changes are shown, how much that is, and how they are drawn. */
export function ReviewToolbar({ scope, counts, files, onScopeChange, picker, provider, place, controls }: ReviewToolbarProps) {
  const { t } = useI18n()
  const hidesWhitespace = useUIStore((state) => state.diffHideWhitespace)
  const wrapsLines = useReviewChoicesStore((state) => state.wrapsLongLines)
  // Files without `lines` add nothing: one with 3 insertions and 1 deletion beside one without
  // lines gives 3 added and 1 removed. The sum is made anew for another `files` array, so a list
  // changed in place would keep its old total.
  const total = useMemo(
    () =>
      files.reduce(
        (sum, { lines }) => ({
          added: sum.added + (lines?.insertions ?? 0),
          removed: sum.removed + (lines?.deletions ?? 0),
        }),
        { added: 0, removed: 0 },
      ),
    [files],
  )
  const choices: Choice[] = [
    {
      label: t('diffView.actions.hideWhitespace'),
      isOn: hidesWhitespace,
      toggle: () => useUIStore.getState().setDiffHideWhitespace(!hidesWhitespace),
    },
    {
      label: t('diffView.actions.wrapLines'),
      isOn: wrapsLines,
      // Only this field is passed: `treeWidth` lives in the same store and is set in the same way
      // by the tree's column.
      toggle: () => useReviewChoicesStore.setState({ wrapsLongLines: !wrapsLines }),
    },
  ]
  const frame = useRef<HTMLDivElement>(null)
  // The whole toolbar is measured, not the room left beside the picker: at 480 pixels `hasRoom` is
  // true, at 479 false.
  const width = useWidth(frame)
  return (
    <PanelToolbar
      ref={frame}
      role="toolbar"
      aria-label={t('diffView.toolbar')}
      className="h-auto flex-wrap gap-y-0 pointer-coarse:h-auto pointer-coarse:py-1"
    >
      {/* In a narrow panel the buttons stand below. */}
      <span className={`flex h-9 min-w-0 grow items-center gap-1 pointer-coarse:h-10 ${picker ? 'basis-64' : ''}`}>
        <ScopeSelector scope={scope} counts={counts} provider={provider} onScopeChange={onScopeChange} />
        {picker}
        {/* The counts come late and push nothing down: without room beside the buttons they stay out of sight. */}
        <span className={picker ? 'contents' : 'flex h-full w-0 grow flex-wrap content-start items-center overflow-y-clip before:h-full'}>
          <DiffCountsText {...total} />
        </span>
      </span>
      <span className="ms-auto flex h-9 items-center gap-1 pointer-coarse:h-10">
        <span ref={controls} className="contents" />
        <ChoicesMenu choices={choices} />
        {toolbarButtons.map((ToolbarButton, index) => (
          <ToolbarButton key={index} {...place} hasRoom={width >= leastForNames} />
        ))}
      </span>
    </PanelToolbar>
  )
}

/**
 * The menu keeps no choice of its own. A click calls `toggle`, which ignores the new value it is
 * handed and writes the opposite of the one last drawn.
 */
function ChoicesMenu({ choices }: { choices: readonly Choice[] }) {
  const { t } = useI18n()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="equalizer-2" label={t('diffView.actions.choices')} />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {choices.map(({ label, isOn, toggle }) => (
          <DropdownMenuCheckboxItem key={label} checked={isOn} onCheckedChange={toggle}>
            {label}
          </DropdownMenuCheckboxItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
