import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { resetSessionSearch } from '../../shell/sidebar-view-store'
import { useUIStore } from '../../shell/ui-store'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { SwipedRow } from '../rows/swipe/swiped-row'
import { SessionSidebar } from '../session-sidebar'

/** A window that is too narrow for the sidebar shows it as a sheet. */
export function SidebarSheet() {
  const { t } = useI18n()
  const isOpen = useUIStore((state) => state.isSessionSwitcherOpen)
  const setOpen = useUIStore((state) => state.setSessionSwitcherOpen)
  return (
    <MobileOverlay
      open={isOpen}
      title={t('sessions.sidebar.sheetTitle')}
      contentMaxHeightClassName="max-h-none"
      onClose={() => setOpen(false)}
    >
      <div className="@container h-[72dvh] [--sidebar:var(--surface-elevated)]">
        <SessionSidebar mobileVariant RowFrame={SwipedRow} />
        <SearchEnd />
      </div>
    </MobileOverlay>
  )
}

/** Whoever opens the sheet again looks for another session. */
function SearchEnd() {
  useEffect(() => resetSessionSearch, [])
  return null
}
