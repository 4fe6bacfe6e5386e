/*
 * Deletes installed skills after showing the folders that will go. The list belongs to the caller:
 * skills that fail are handed back through `onChange` and stay on show with their reasons, so
 * pressing delete again retries just those. When none has failed, null closes the dialog and a
 * toast reports the result.
 */
import { useState } from 'react'
import { useSkillsCatalogStore } from '../../../config/catalogues/skills-catalog-store'
import type { SkillCatalogItem } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { explainFailure } from '../../../sessions/describe-failure'
import { Button } from '../../../ui/button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../../ui/dialogs/dialog'
import { toast } from '../../../ui/toast'
import { useLastShown } from '../../../ui/use-last-shown'

type SkillDeleteDialogProps = {
  /** Null: closed. */
  items: readonly SkillCatalogItem[] | null
  /** The items that are still to be deleted. */
  onChange(items: readonly SkillCatalogItem[] | null): void
}

/** Shows what goes before it does: a skill of that name may be one that the user has written. */
export function SkillDeleteDialog({ items, onChange }: SkillDeleteDialogProps) {
  const { t } = useI18n()
  // While this is true neither the buttons nor a dismissal of the dialog can close it, so the
  // reasons of a failure have a place to appear.
  const [isDeleting, setDeleting] = useState(false)
  const [problems, setProblems] = useState<readonly string[]>([])
  // Empty until there has been something to delete, which lets the texts and the list below do
  // without null checks.
  const shown = useLastShown(items) ?? []
  const [first] = shown
  const isSingle = shown.length === 1

  // Clears the reasons too, as they are kept outside the list and would otherwise show at the next
  // opening.
  const close = () => {
    setProblems([])
    onChange(null)
  }
  // Goes on after a failure, so one skill that can't be deleted doesn't hold up the others. Of
  // three skills with one failure, two are gone and the dialog is left with the third.
  const remove = async () => {
    setDeleting(true)
    const failed: SkillCatalogItem[] = []
    const reasons: string[] = []
    let requiresManualRestart = false
    // One at a time: each removal is awaited before the next begins. `shown` is the list of the
    // render in which the button was pressed.
    for (const item of shown) {
      try {
        const answer = await useSkillsCatalogStore.getState().removeSkill(item)
        // One answer that asks for a restart is enough. The removal has to be awaited on a line of
        // its own, because ||= doesn't evaluate its right side once the flag is set.
        requiresManualRestart ||= answer.requiresManualRestart === true
      } catch (error) {
        failed.push(item)
        const reason = explainFailure(error)
        reasons.push(t('settings.skills.catalog.deleteDialog.failed', { name: item.skillName, reason }))
      }
    }
    setDeleting(false)
    // Replaces the reasons of an earlier attempt, also with an empty list when nothing failed.
    setProblems(reasons)
    onChange(failed.length > 0 ? failed : null)
    if (failed.length > 0) return
    // Reached only when nothing failed, so `shown` can be counted as deleted.
    const text =
      isSingle && first
        ? t('settings.skills.catalog.page.toast.deletedOne', { name: first.skillName })
        : t('settings.skills.catalog.page.toast.deleted', { count: shown.length })
    if (requiresManualRestart) toast.warning(text, { description: t('settings.item.restartFirst') })
    else toast.success(text)
  }
  return (
    <Dialog open={items !== null} onOpenChange={(isOpen) => !isOpen && !isDeleting && close()}>
      <DialogContent className="max-w-md" showCloseButton={false}>
        <DialogHeader>
          <DialogTitle>
            {isSingle && first
              ? t('settings.skills.catalog.deleteDialog.title', { name: first.skillName })
              : t('settings.skills.catalog.deleteDialog.titleMany', { count: shown.length })}
          </DialogTitle>
          <DialogDescription>{t(`settings.skills.catalog.deleteDialog.${isSingle ? 'description' : 'descriptionMany'}`)}</DialogDescription>
        </DialogHeader>
        <ul dir="ltr" className="max-h-[45vh] overflow-y-auto rounded-md bg-active px-2.5 py-2 font-mono text-meta break-all">
          {shown.map(({ installed: { path = '' } }) => (
            <li key={path}>{path.replace(/[\\/][^\\/]*$/, '')}</li>
          ))}
        </ul>
        {problems.length > 0 && (
          <p role="alert" className="text-ui break-words whitespace-pre-line text-error">
            {problems.join('\n')}
          </p>
        )}
        <DialogFooter>
          <Button variant="outline" size="sm" disabled={isDeleting} onClick={close}>
            {t('settings.common.actions.cancel')}
          </Button>
          <Button variant="destructive" size="sm" disabled={isDeleting} onClick={() => void remove()}>
            {t('settings.common.actions.delete')}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
