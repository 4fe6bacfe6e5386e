import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { DownloadButton } from './download-button'
import type { OpenFileState } from './open-file'
import { showFolder } from './show-folder'

type FileFailureProps = { failure: OpenFileState['failure']; directory: string; path: string; onTryAgain: () => void }

/** In place of a file that can't be shown. */
export function FileFailure({ failure, directory, path, onTryAgain }: FileFailureProps) {
  const { t } = useI18n()
  const isFolder = failure?.isFolder ?? false
  useEffect(() => {
    if (isFolder) showFolder(directory, path)
  }, [isFolder, directory, path])
  if (!failure || isFolder) return null
  return (
    <div role="alert" className="m-auto flex max-w-md flex-col items-center gap-1 p-6 text-center">
      <p>{t(failure.isMissing ? 'filesView.error.missing' : 'filesView.error.readFileFailed')}</p>
      {!failure.isMissing && <p className="text-meta wrap-anywhere text-muted-foreground">{failure.message}</p>}
      <div className="mt-3 flex gap-2">
        {failure.isMissing ? (
          <Button variant="outline" size="sm" onClick={() => useUIStore.getState().closeContextFile(directory, path)}>
            {t('filesView.error.closeFile')}
          </Button>
        ) : (
          <>
            <Button variant="outline" size="sm" onClick={onTryAgain}>{t('filesView.error.tryAgain')}</Button>
            <DownloadButton {...{ path, directory }} />
          </>
        )}
      </div>
    </div>
  )
}
