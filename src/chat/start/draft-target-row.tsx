import { memo } from 'react'
import { isVSCodeWebView } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { CompactDraftTargetBar } from './compact-target-bar'
import { DraftTargetPicker } from './draft-target-picker'
import { hiddenWhenLow } from './hidden-when-low'
import { useNewSessionDraftTarget } from './use-draft-target'

/** Where the new session will work. An editor's window works in the editor's folder. */
export const DraftTargetRow = memo(function DraftTargetRow() {
  return isVSCodeWebView() ? null : <Row />
})

function Row() {
  const view = useNewSessionDraftTarget()
  const isMobile = useUIStore((state) => state.isMobile)
  // It keeps its place: what the user writes and presses below would move when the first project comes.
  const isEmpty = view.projects.length === 0
  return (
    <div
      className={mergeClassNames(
        '@container/target mx-3 flex h-9 shrink-0 pointer-coarse:h-touch items-center gap-1 rounded-t-xl border border-b-0 bg-sidebar px-1',
        hiddenWhenLow,
        isEmpty && 'invisible',
      )}
    >
      {!isEmpty && (isMobile ? <CompactDraftTargetBar view={view} /> : <DraftTargetPicker view={view} />)}
    </div>
  )
}
