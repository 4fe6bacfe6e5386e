/*
 * A button that opens a dialog with the connection log as plain text, and lets the user copy it.
 * The text is held in state and serves both the view and the copy, so what is copied is what was
 * read. While it is empty, a message takes its place and copying is disabled.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { describeConnectionLog } from '../../runtime/connection-log'
import { Button, type ButtonProps } from '../../ui/button'
import { Dialog, DialogContent, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Icon } from '../../ui/icons/icon'
import { useCopyText } from '../../ui/use-copied'

/** Shows what was tried to reach the servers. */
export function ConnectionLogButton(props: Pick<ButtonProps, 'size'>) {
  const { t } = useI18n()
  const [text, setText] = useState('')
  const [isOpen, setOpen] = useState(false)
  const [isCopied, copy] = useCopyText()
  // The log is read at each opening, not while rendering: attempts made since the last time show
  // up, but the text doesn't change under a reader. Both updates land in one render, so the dialog
  // doesn't flash the former text.
  const open = () => {
    setText(describeConnectionLog())
    setOpen(true)
  }
  return (
    <>
      <Button variant="ghost" onClick={open} {...props}>
        {t('mobile.connectionDebug.title')}
      </Button>
      <Dialog open={isOpen} onOpenChange={setOpen}>
        <DialogContent>
          <DialogHeader>
            <DialogTitle>{t('mobile.connectionDebug.title')}</DialogTitle>
          </DialogHeader>
          {text ? (
            <pre
              dir="ltr"
              tabIndex={0}
              className="max-h-[60dvh] overflow-y-auto font-mono text-code whitespace-pre-wrap wrap-anywhere select-text"
            >
              {text}
            </pre>
          ) : (
            <p className="text-muted-foreground">{t('mobile.connectionDebug.empty')}</p>
          )}
          <DialogFooter>
            <Button disabled={!text} onClick={() => copy(text)}>
              <Icon name={isCopied ? 'check' : 'file-copy'} />
              {t(isCopied ? 'mobile.connectionDebug.copied' : 'mobile.connectionDebug.copy')}
            </Button>
          </DialogFooter>
        </DialogContent>
      </Dialog>
    </>
  )
}
