import { useI18n } from '../../i18n/i18n-provider'
import { pathBaseName } from '../../lib/paths'

/** Above what a panel shows, where that isn't of the folder of the chat beside it. */
export function FolderElsewhere({ directory }: { directory: string }) {
  const { t } = useI18n()
  return (
    <p className="shrink-0 truncate border-b px-3 py-1.5 text-meta text-muted-foreground" title={directory}>
      {t('contextPanel.inFolder', { folder: pathBaseName(directory) })}
    </p>
  )
}
