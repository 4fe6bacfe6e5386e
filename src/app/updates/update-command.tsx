import { useI18n } from '../../i18n/i18n-provider'
import { IconButton } from '../../ui/icon-button'
import { useCopyText } from '../../ui/use-copied'

/** What updates the server from a terminal. */
export function UpdateCommand({ command = 'morvalen update' }: { command?: string }) {
  const { t } = useI18n()
  const [isCopied, copy] = useCopyText()
  return (
    <div className="flex items-center gap-2 rounded-lg border py-1 ps-3 pe-1">
      <code dir="ltr" className="min-w-0 grow text-start font-mono wrap-anywhere select-all">{command}</code>
      <IconButton
        icon={isCopied ? 'check' : 'file-copy'}
        label={t(isCopied ? 'updateDialog.actions.copied' : 'updateDialog.actions.copyCommand')}
        onClick={() => copy(command)}
      />
    </div>
  )
}
