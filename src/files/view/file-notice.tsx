/*
 * Draws the notice for a save that could not go through, and picks its text and buttons by the
 * obstacle's status. The buttons act on the open file itself: they jump to the first clash, drop
 * the user's text or save it.
 */
import { useStore } from 'zustand'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { PanelNotice } from '../../ui/panel-notice'
import { toast } from '../../ui/toast'
import type { OpenFile, SaveObstacle } from '../../kit/files/open-file'

/** Says that the text in the editor is not what the disk has, and lets the user decide which of them counts. */
export function SaveObstacleNotice({ file, path, obstacle }: { file: OpenFile; path: string; obstacle: SaveObstacle }) {
  const { t } = useI18n()
  // Clashes count only while the disk has another text. With any other status the notice and its
  // buttons ignore them.
  const hasClashes = useStore(file.store, ({ clashes }) => clashes.length > 0) && obstacle.status === 'changed'
  const showFirst = () => {
    // Looked up at the click, as the text may have changed since the last render and have no clash
    // left.
    const [first] = file.findClashes()
    if (!first) return
    // Counts the line from 1: in 'a\nb\nc' a clash at offset 4 has 'a\nb\n' before it, which
    // splits into three parts.
    const line = file.store.getState().text.slice(0, first.from).split('\n').length
    useUIStore.getState().setPendingFileNavigation({ path, line })
  }
  const discard = () => {
    // Discarding gives back the function that undoes it, which the message offers as its action.
    const restore = file.discard()
    toast.message(t('filesView.toast.textDropped'), { action: { label: t('filesView.toast.undo'), onClick: restore } })
  }
  const { status } = obstacle
  const isFailure = status === 'failed'
  // The same button saves in all three cases, but overwrites unless the status is failed. Trying
  // again is thus an ordinary save.
  const saveLabel = isFailure ? 'common.tryAgain' : status === 'changed' ? 'filesView.notice.keepMine' : 'filesView.notice.createAgain'
  const actions = (
    <>
      {hasClashes && (
        <Button variant="outline" size="xs" onClick={showFirst}>
          {t('filesView.notice.showClash')}
        </Button>
      )}
      {!isFailure && (
        <ConfirmingButton question={status} variant="outline" size="xs" onClick={discard}>
          {t(status === 'changed' ? 'filesView.notice.loadFromDisk' : 'filesView.notice.discard')}
        </ConfirmingButton>
      )}
      <ConfirmingButton question={status} variant="outline" size="xs" onClick={() => void file.save({ overwrite: !isFailure })}>
        {t(saveLabel)}
      </ConfirmingButton>
    </>
  )
  return (
    <PanelNotice role="alert" side="bottom" tone="warning" actions={actions}>
      {t(hasClashes ? 'filesView.notice.clashes' : `filesView.notice.${status}`)}
      {status === 'failed' && <span className="text-muted-foreground"> {obstacle.message}</span>}
    </PanelNotice>
  )
}
