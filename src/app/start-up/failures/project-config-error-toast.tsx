/*
 * Ties a lasting toast to the fault stored for the active directory. The outer component only
 * watches the store and shows or dismisses the toast; `ErrorNotice` draws its content and lets the
 * user load providers and agents again.
 */
import { useEffect, useState } from 'react'
import { useConfigStore } from '../../../config/config-store'
import { loadAgents } from '../../../config/loading/load-agents'
import { loadProviders } from '../../../config/models/load-providers'
import type { ConfigFault } from '../../../contract/config'
import { useI18n } from '../../../i18n/i18n-provider'
import { translateFailure } from '../../../i18n/translate-failure'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { toast } from '../../../ui/toast'

/**
 * Showing and dismissing have to use the same id, or the toast, which has no time limit, would
 * stay.
 */
const id = 'project-config-error'

/** Tells, for as long as it holds, that OpenCode can't use a configuration file of the project on screen. Draws nothing itself. */
export function ProjectConfigErrorToast() {
  const directory = useConfigStore((state) => state.activeDirectoryKey)
  const error = useConfigStore((state) => state.projectConfigErrors[state.activeDirectoryKey])
  useEffect(() => {
    if (!error) return
    toast.custom(() => <ErrorNotice error={error} directory={directory} />, { id, duration: Infinity })
    // Also runs when the fault or the directory changes, so the old notice goes before one for the
    // new project comes.
    return () => toast.dismiss(id)
  }, [error, directory])
  return null
}

function ErrorNotice({ error, directory }: { error: ConfigFault; directory: string }) {
  const { t } = useI18n()
  // `reason` is the fallback text, for a fault without a `code` or one for which
  // `translateFailure` returns null or undefined.
  const { path, reason, code } = error
  const [isRetrying, setRetrying] = useState(false)
  const retry = async () => {
    setRetrying(true)
    const options = { directory, source: 'projectConfigError:retry' }
    // `allSettled` waits for both loads and doesn't reject when one fails, so the button becomes
    // usable again either way. The notice isn't closed here: it goes when the store no longer
    // holds this fault.
    await Promise.allSettled([loadProviders(options), loadAgents(options)])
    setRetrying(false)
  }
  return (
    <div role="alert" className="flex min-w-0 grow items-start gap-2">
      <Icon name="error-warning" className="mt-0.5 size-4 shrink-0 text-error" />
      <div className="flex min-w-0 grow flex-col items-start gap-1">
        <p>{t('projectConfigError.toast.title')}</p>
        <p dir="ltr" className="font-mono text-code wrap-anywhere text-muted-foreground">
          {path}
        </p>
        <p dir="auto" className="wrap-anywhere text-muted-foreground">
          {(code && translateFailure(code, error)) ?? reason}
        </p>
        <p className="text-meta text-muted-foreground">{t('projectConfigError.toast.hint')}</p>
        <Button variant="secondary" size="xs" className="mt-1" disabled={isRetrying} onClick={() => void retry()}>
          {t(isRetrying ? 'projectConfigError.toast.retrying' : 'common.tryAgain')}
        </Button>
      </div>
    </div>
  )
}
