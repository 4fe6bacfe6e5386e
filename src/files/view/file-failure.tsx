/*
 * Shows why a file can't be displayed, with the buttons that fit the cause. A path that turns out
 * to be a folder is handed to showFolder after rendering, and nothing is drawn for it.
 */
import { useEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { TryAgainButton } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import type { OpenFileState } from '../../kit/files/open-file'
import { DownloadButton } from '../previews/download-button'
import { showFolder } from './show-folder'

type FileFailureProps = { failure: OpenFileState['failure']; directory: string; path: string; onTryAgain: () => void }

/** In place of a file that can't be shown. */
export function FileFailure({ failure, directory, path, onTryAgain }: FileFailureProps) {
  const { t } = useI18n()
  // A plain boolean for the effect: a new failure object for the same folder doesn't show it once
  // more.
  const isFolder = failure?.isFolder ?? false
  useEffect(() => {
    if (isFolder) showFolder(directory, path)
  }, [isFolder, directory, path])
  if (!failure || isFolder) return null
  // A missing file can just be closed. For other failures the user can try again or download, and
  // the message is shown too.
  const action = failure.isMissing ? (
    <Button variant="outline" size="sm" onClick={() => useUIStore.getState().closeContextFile(directory, path)}>
      {t('filesView.error.closeFile')}
    </Button>
  ) : (
    <>
      <TryAgainButton onClick={onTryAgain} />
      <DownloadButton {...{ path, directory }} />
    </>
  )
  return (
    <Placeholder isFailure title={t(failure.isMissing ? 'filesView.error.missing' : 'filesView.error.readFileFailed')} action={action}>
      {!failure.isMissing && failure.message}
    </Placeholder>
  )
}
