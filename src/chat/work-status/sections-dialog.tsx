/*
 * Shows the work status sections as sortable, switchable choices and writes what the user changes
 * to the UI store. The list comes from useWorkStatusSections, hidden sections included, so that
 * these can be switched on again. Nothing is kept here: sorting, hiding and showing all go through
 * the store's setters.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { readWords } from '../../i18n/words'
import { useUIStore } from '../../shell/ui-store'
import { isExtensionSectionId } from '../../shell/work-status-sections'
import { SortableChoicesDialog } from '../../ui/sorting/sortable-choices-dialog'
import { useWorkStatusSections } from './sections'

/** Which sections the panel has, and in which order. */
export function WorkStatusSectionsDialog(props: { open: boolean; onOpenChange: (open: boolean) => void }) {
  const { t } = useI18n()
  const sections = useWorkStatusSections()
  // Read without subscribing, as only the setters are needed; changes to the list arrive through
  // useWorkStatusSections.
  const { setWorkStatusSectionOrder, setWorkStatusSectionVisible, setWorkStatusHiddenSections } = useUIStore.getState()
  return (
    <SortableChoicesDialog
      {...props}
      title={t('chat.workStatus.sections.dialogTitle')}
      description={t('chat.workStatus.sections.dialogDescription')}
      noneWarning={t('chat.workStatus.sections.noneWarning')}
      choices={sections.map(({ id, labelKey, isVisible }) => ({
        id,
        label: readWords(labelKey, t),
        isVisible,
        badge: isExtensionSectionId(id) ? t('chat.workStatus.sections.extensionBadge') : undefined,
      }))}
      onSort={(ids) => {
        // Sections that are not there now keep their place for when they come back.
        const absent = useUIStore.getState().workStatusSectionOrder.filter((id) => !ids.includes(id))
        // With a stored order of a, x, b where x is absent, sorting to b, a stores b, a, x.
        setWorkStatusSectionOrder([...ids, ...absent])
      }}
      onVisibleChange={setWorkStatusSectionVisible}
      onShowAll={() => setWorkStatusHiddenSections([])}
    />
  )
}
