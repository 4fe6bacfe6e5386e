/*
 * A button that downloads one file through the files API and reports a failure in a toast. It
 * draws nothing where the API offers no download.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { describeFailure } from '../../sessions/describe-failure'
import { Button } from '../../ui/button'
import { toast } from '../../ui/toast'
import { accessTo, useFilesApi } from '../../kit/files/files-api'

export function DownloadButton({ path, directory }: { path: string; directory: string }) {
  const { t } = useI18n()
  const files = useFilesApi()
  const [isLoading, setLoading] = useState(false)
  // Stands below the hooks, which have to run in the same order on each render.
  if (!files?.downloadFile) return null
  const download = async () => {
    setLoading(true)
    try {
      await files.downloadFile?.(path, accessTo(path, directory))
    } catch (error) {
      toast.error(t('sidebarFilesTree.toast.downloadFailed'), { description: describeFailure(error) })
    }
    // Reached after a failure too, because the error is caught above: the button can be pressed
    // again.
    setLoading(false)
  }
  return (
    <Button variant="outline" size="sm" disabled={isLoading} onClick={() => void download()}>
      {t('sidebarFilesTree.menu.download')}
    </Button>
  )
}
