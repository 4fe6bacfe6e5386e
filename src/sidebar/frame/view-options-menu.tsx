/*
 * Puts the view options of the sidebar into a dropdown behind an icon button, with the options
 * themselves in a module of their own.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import { lateView } from '../../ui/late-view'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'

/**
 * The dynamic import yields the whole module, and `then` picks the one component out of it.
 */
const ViewOptions = lateView(() => import('./view-options').then((module) => module.ViewOptions))

export function ViewOptionsMenu({ className }: { className?: string }) {
  const { t } = useI18n()
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="list-settings" label={t('sessions.sidebar.header.actions.viewOptions')} className={className} />
      </DropdownMenuTrigger>
      <DropdownMenuContent className="min-w-60">
        <ViewOptions />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
