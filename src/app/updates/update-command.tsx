import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { copyText } from '../../ui/copy-text'
import { IconButton } from '../../ui/icon-button'

/** What updates the server from a terminal. */
export function UpdateCommand({ command = 'morvalen update' }: { command?: string }) {
  const { t } = useI18n()
  const [isCopied, setCopied] = useState(false)
  useEffect(() => {
    const timer = isCopied ? setTimeout(() => setCopied(false), 2_000) : undefined
    return () => clearTimeout(timer)
  }, [isCopied])
  return (
    <div className="flex items-center gap-2 rounded-lg border py-1 ps-3 pe-1">
      <code dir="ltr" className="min-w-0 grow text-start font-mono wrap-anywhere select-all">{command}</code>
      <IconButton
        icon={isCopied ? 'check' : 'clipboard'}
        label={t(isCopied ? 'updateDialog.actions.copied' : 'updateDialog.actions.copyCommand')}
        onClick={() => void copyText(command).then(setCopied)}
      />
    </div>
  )
}
