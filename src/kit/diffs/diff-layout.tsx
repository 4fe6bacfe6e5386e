/*
 * Decides whether changes are drawn in one column or two, and draws the button that switches
 * between them. The hook puts a local choice over the stored one and drops it when its key
 * changes; the button holds no state and only reports the other layout.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useReviewChoicesStore } from './review-choices-store'
import { SmallIconButton } from '../../ui/small-icon-button'

export type DiffLayout = 'side-by-side' | 'unified'

/** As the reader has chosen for the changes, until another choice is made here; and again for the next thing that is shown. */
export function useDiffLayout(resetKey: unknown): [DiffLayout, (layout: DiffLayout) => void] {
  // Any stored value but "side-by-side" counts as unified.
  const usual = useReviewChoicesStore(({ layout }): DiffLayout => (layout === 'side-by-side' ? layout : 'unified'))
  const [choice, setChoice] = useState<{ resetKey: unknown; layout: DiffLayout | null }>({ resetKey, layout: null })
  // Set while rendering, so React starts again before the old choice is shown. Keys are compared
  // by identity: one built anew in each render of the caller would never settle.
  if (choice.resetKey !== resetKey) setChoice({ resetKey, layout: null })
  return [choice.layout ?? usual, (layout) => setChoice({ resetKey, layout })]
}

type DiffLayoutToggleProps = { mode: DiffLayout; onModeChange(mode: DiffLayout): void }

export function DiffLayoutToggle({ mode, onModeChange }: DiffLayoutToggleProps) {
  const { t } = useI18n()
  // Icon and label show the layout that a press leads to, not the present one.
  const isSplit = mode === 'side-by-side'
  return (
    <SmallIconButton
      icon={isSplit ? 'align-justify' : 'layout-column'}
      label={t(isSplit ? 'diffView.layout.switchToUnified' : 'diffView.layout.switchToSideBySide')}
      onPress={() => onModeChange(isSplit ? 'unified' : 'side-by-side')}
    />
  )
}
