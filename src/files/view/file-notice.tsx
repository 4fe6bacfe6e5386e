import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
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
  const saveLabel = isFailure ? 'tryAgain' : status === 'changed' ? 'keepMine' : 'createAgain'
  return (
    <Notice text={t(`filesView.notice.${status}`)} detail={status === 'failed' ? obstacle.message : undefined}>
      {!isFailure && (
        <Button variant="outline" size="xs" onClick={discard}>
          {t(status === 'changed' ? 'filesView.notice.loadFromDisk' : 'filesView.notice.discard')}
        </Button>
      )}
      <Button variant="outline" size="xs" onClick={() => void file.save({ overwrite: !isFailure })}>
        {t(`filesView.notice.${saveLabel}`)}
      </Button>
    </Notice>
  )
}

export function Notice({ text, detail, children }: { text: string; detail?: string; children?: ReactNode }) {
  return (
    <div role="alert" className="flex shrink-0 flex-wrap items-center gap-x-3 gap-y-1.5 border-b bg-muted px-3 py-1.5">
      <Icon name="alert" className="size-3.5 text-warning" />
      <p className="min-w-48 flex-1">
        {text}
        {detail && <span className="text-muted-foreground"> {detail}</span>}
      </p>
      {children && <div className="flex gap-1.5">{children}</div>}
    </div>
  )
}
