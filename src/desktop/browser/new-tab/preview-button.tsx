/*
 * Finds the command that starts a project's preview and offers it as a button. `useFoundPreview`
 * keeps the result together with the place it was found for, and `PreviewButton` runs it in that
 * same place.
 */
import { useEffect, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { type ActionPlace, useActionPlaceOf } from '../../../terminal/actions/action-place'
import { findPreviewCommand, type PreviewCommand } from '../../../terminal/actions/preview-command'
import { runPreview } from '../../../terminal/actions/run-action'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { useAwaited } from '../../../ui/use-awaited'

/** In milliseconds. What waits for the button to have its place waits no longer. */
const longestWait = 3_000

/**
 * `preview` is null when the search ended without a command; the button then renders nothing.
 */
type FoundPreview = { place: ActionPlace; preview: PreviewCommand | null }

/** How the project's development server is started, where its files tell that. `isAwaited`: they are still being read. */
export function useFoundPreview(directory: string, isWanted: boolean): { found: FoundPreview | null; isAwaited: boolean } {
  const place = useActionPlaceOf(directory)
  const [found, setFound] = useState<FoundPreview | null>(null)
  useEffect(() => {
    if (!place || !isWanted) return
    // Cleared when the place changes or the search is no longer wanted, so that a late answer
    // can't replace a newer one.
    let isCurrent = true
    const settle = (preview: PreviewCommand | null) => isCurrent && setFound({ place, preview })
    // A failed search settles as one without a command, which ends the waiting.
    findPreviewCommand(place).then(settle, () => settle(null))
    return () => {
      isCurrent = false
    }
  }, [place, isWanted])
  const isAwaited = useAwaited(place !== null && found?.place !== place, directory, longestWait)
  // Places are compared by identity, so a result for an earlier place counts as none.
  return { found: found?.place === place ? found : null, isAwaited }
}

export function PreviewButton({ found: { place, preview } }: { found: FoundPreview }) {
  const { t } = useI18n()
  return (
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
