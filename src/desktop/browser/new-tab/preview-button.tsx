import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useActionPlaceOf } from '../../../terminal/actions/action-place'
import { findPreviewCommand, type PreviewCommand } from '../../../terminal/actions/preview-command'
import { runPreview } from '../../../terminal/actions/run-action'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'

/** Starts the project's development server, where its files tell how. */
export function PreviewButton({ directory }: { directory: string }) {
  const { t } = useI18n()
  const place = useActionPlaceOf(directory)
  const [preview, setPreview] = useState<PreviewCommand | null>(null)
  useEffect(() => {
    if (!place) return
    let isCurrent = true
    findPreviewCommand(place).then(
      (found) => isCurrent && setPreview(found),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [place])
  return (
    place &&
    preview && (
      <Button
        variant="outline"
        size="sm"
        className="mt-3 max-w-full"
        title={preview.command}
        onClick={() => void runPreview(place, preview, t)}
      >
        <Icon name="play" />
        <span className="truncate">{t('contextPanel.browser.startPreview', { command: preview.name })}</span>
      </Button>
    )
  )
}
