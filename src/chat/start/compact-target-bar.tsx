/*
 * Shows the target of a new draft as a project button and a branch button, each opening a sheet
 * from a module that is loaded late. One state names the open sheet, and closing sets it back to
 * null. A locked view disables both buttons.
 */
import { useState } from 'react'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { lateModule, useLateModule } from '../../ui/late-module'
import { ChosenProjectLabel } from './project-label'
import type { DraftTargetView } from './use-draft-target'

const lateSheets = lateModule(() => import('./draft-target-sheets'))

const triggerLook = 'mv-touch-target min-w-0 px-2 font-normal'

/** For a phone: two buttons, each with its sheet. */
export function CompactDraftTargetBar({ view }: { view: DraftTargetView }) {
  const { project, branchLabel, isLocked, isIsolated } = view
  // A single value instead of two flags, so the sheets for project and branch cannot be open
  // together.
  const [openPicker, open] = useState<'project' | 'branch' | null>(null)
  // Loading is asked for once a picker is open, so the bar appears without the code of the sheets.
  const sheets = useLateModule(lateSheets, openPicker !== null)
  return (
    <>
      <Button variant="ghost" disabled={isLocked} className={`max-w-1/2 ${triggerLook}`} onClick={() => open('project')}>
        <ChosenProjectLabel project={project} />
        <Icon name="arrow-down-s" />
      </Button>
      {branchLabel !== null && (
        <Button variant="ghost" disabled={isLocked} className={`shrink ${triggerLook}`} onClick={() => open('branch')}>
          <Icon name={isIsolated ? 'box-3' : 'git-branch'} />
          <bdi className="truncate">{branchLabel}</bdi>
          <Icon name="arrow-down-s" />
        </Button>
      )}
      {sheets && <sheets.DraftTargetSheets view={view} openPicker={openPicker} onClose={() => open(null)} />}
    </>
  )
}
