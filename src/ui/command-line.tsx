/*
 * Shows a command beside a button that copies it and changes its icon and label once that is done.
 */
import { useI18n } from '../i18n/i18n-provider'
import { IconButton } from './icon-button'
import { useCopyText } from './use-copied'

/** A command for a terminal, to be copied as a whole. */
export function CommandLine({ command }: { command: string }) {
  const { t } = useI18n()
  const [isCopied, copy] = useCopyText()
  // The command reads left to right even in a right-to-left interface. A long one wraps at any
  // point, and a click on it selects the whole.
  return (
    <div className="flex w-full items-center gap-2 rounded-lg border bg-background py-1 ps-3 pe-1">
      <code dir="ltr" className="min-w-0 grow text-start font-mono text-code wrap-anywhere select-all">
        {command}
      </code>
      <IconButton
        icon={isCopied ? 'check' : 'file-copy'}
        label={t(isCopied ? 'common.copy.done' : 'common.copy.command')}
        className="mv-touch-target"
        onClick={() => copy(command)}
      />
    </div>
  )
}
