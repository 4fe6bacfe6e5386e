import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { toast } from '../../ui/toast'
import type { OpenFile, SaveObstacle } from './open-file'

/** Says that the text in the editor is not what the disk has, and lets the user decide which of them counts. */
export function SaveObstacleNotice({ file, obstacle }: { file: OpenFile; obstacle: SaveObstacle }) {
  const { t } = useI18n()
  const discard = () => {
    const restore = file.discard()
    toast.message(t('filesView.toast.textDropped'), { action: { label: t('filesView.toast.undo'), onClick: restore } })
  }
  const { status } = obstacle
  const isFailure = status === 'failed'
  const saveLabel = isFailure ? 'common.tryAgain' : status === 'changed' ? 'filesView.notice.keepMine' : 'filesView.notice.createAgain'
  const actions = (
    <>
      {!isFailure && (
        <Button variant="outline" size="xs" onClick={discard}>
          {t(status === 'changed' ? 'filesView.notice.loadFromDisk' : 'filesView.notice.discard')}
        </Button>
      )}
      <Button variant="outline" size="xs" onClick={() => void file.save({ overwrite: !isFailure })}>
        {t(saveLabel)}
      </Button>
    </>
  )
  return (
    <PanelNotice role="alert" tone="warning" actions={actions}>
      {t(`filesView.notice.${status}`)}
      {status === 'failed' && <span className="text-muted-foreground"> {obstacle.message}</span>}
    </PanelNotice>
  )
}
