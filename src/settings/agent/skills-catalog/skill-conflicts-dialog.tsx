/*
 * Asks, for each skill whose folder exists already, whether to skip or overwrite it. The form
 * holds one decision per skill name, starting from "skip", and hands over the whole record on
 * confirmation. Nothing is written here: the caller repeats its installation with these decisions.
 * Cancelling drops them.
 */
import { useState } from 'react'
import type { SkillConflict, SkillInstallation } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { SettingsSegmentedControl } from '../../../ui/settings/settings-segmented-control'
import { useLastShown } from '../../../ui/use-last-shown'

/**
 * Taken from the installation request, so the record fits into it unchanged: skill names as keys,
 * the decision as value.
 */
type Decisions = NonNullable<SkillInstallation['conflictDecisions']>

type SkillConflictsDialogProps = {
  /** Null: closed. */
  conflicts: readonly SkillConflict[] | null
  onClose(): void
  /**
   * Doesn't close the dialog by itself; the caller does that by setting `conflicts` to null.
   */
  onConfirm(decisions: Decisions): void
}

/** What becomes of folders that are there already. */
export function SkillConflictsDialog({ conflicts, onClose, onConfirm }: SkillConflictsDialogProps) {
  // The form is mounted with this value, while `conflicts` itself decides whether the dialog is
  // open.
  const shown = useLastShown(conflicts)
  return (
    <Dialog open={conflicts !== null} onOpenChange={(isOpen) => !isOpen && onClose()}>
      <DialogContent showCloseButton={false}>
        {shown && <ConflictsForm conflicts={shown} onClose={onClose} onConfirm={onConfirm} />}
      </DialogContent>
    </Dialog>
  )
}

/**
 * The intersection removes null from `conflicts`: the form is rendered only when there is
 * something to show.
 */
type ConflictsFormProps = SkillConflictsDialogProps & { conflicts: readonly SkillConflict[] }

function ConflictsForm({ conflicts, onClose, onConfirm }: ConflictsFormProps) {
  const { t } = useI18n()
  // Builds a full record anew, so the buttons for all replace whatever was chosen one by one. For
  // "lint" and "docs" with 'skip' it gives { lint: 'skip', docs: 'skip' }. As names are the keys,
  // two conflicts of one name would share a decision.
  const decideAll = (decision: Decisions[string]): Decisions => {
    return Object.fromEntries(conflicts.map(({ skillName }) => [skillName, decision]))
  }
  // Starts from "skip", so a folder is overwritten only after an explicit choice. The initializer
  // runs once per mount.
  const [decisions, setDecisions] = useState(() => decideAll('skip'))
  // The tuple is const so that the values keep their literal types, which the decisions and the
  // translation keys need.
  const options = (['skip', 'overwrite'] as const).map((value) => ({
    value,
    label: t(`settings.skills.catalog.conflicts.decision.${value}`),
  }))
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('settings.skills.catalog.conflicts.title')}</DialogTitle>
        <DialogDescription>{t('settings.skills.catalog.conflicts.description')}</DialogDescription>
      </DialogHeader>
      {conflicts.length > 1 && (
        <div className="flex flex-wrap items-center gap-2">
          <span className="grow text-ui">{t('settings.skills.catalog.conflicts.count', { count: conflicts.length })}</span>
          <Button variant="outline" size="sm" onClick={() => setDecisions(decideAll('skip'))}>
            {t('settings.skills.catalog.conflicts.actions.skipAll')}
          </Button>
          <Button variant="outline" size="sm" onClick={() => setDecisions(decideAll('overwrite'))}>
            {t('settings.skills.catalog.conflicts.actions.overwriteAll')}
          </Button>
        </div>
      )}
      <ul className="max-h-[45vh] divide-y divide-border overflow-y-auto rounded-lg border border-border">
        {conflicts.map(({ skillName, path }) => (
          <li key={skillName} className="flex flex-wrap items-center justify-end gap-x-4 gap-y-2 px-3 py-2">
            <div className="min-w-0 flex-[1_1_12rem]">
              <p className="text-ui font-medium">
                <bdi>{skillName}</bdi>
              </p>
              <p dir="ltr" className="font-mono text-meta break-all text-muted-foreground">
                {path}
              </p>
            </div>
            <SettingsSegmentedControl
              aria-label={t('settings.skills.catalog.conflicts.decisionFor', { name: skillName })}
              value={decisions[skillName] ?? 'skip'}
              options={options}
              onChange={(decision) => setDecisions({ ...decisions, [skillName]: decision })}
            />
          </li>
        ))}
      </ul>
      <DialogFooter>
        <Button variant="outline" size="sm" onClick={onClose}>
          {t('settings.common.actions.cancel')}
        </Button>
        <Button size="sm" onClick={() => onConfirm(decisions)}>
          {t('settings.skills.catalog.conflicts.actions.continue')}
        </Button>
      </DialogFooter>
    </>
  )
}
