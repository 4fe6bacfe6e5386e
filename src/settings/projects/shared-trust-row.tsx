/*
 * Shows the path of the shared setup and, above it, a line on whether that setup may run. The line
 * follows from `setup` alone: invalid, nothing to decide, allowed or waiting. Its button withdraws
 * the trust or opens the question again, and then `onChanged` lets the owner fetch the new state,
 * from which the next line is drawn.
 */
import { useState } from 'react'
import type { ProjectSetup } from '../../contract/project-setup'
import { useI18n } from '../../i18n/i18n-provider'
import { withdrawSharedProjectTrust } from '../../sessions/projects/change-project-setup'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { readProjectSetup, reviewSharedProjectTrust } from '../../sessions/projects/project-setup'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { toast } from '../../ui/toast'

type SharedTrustRowProps = { project: ProjectRecord; setup: ProjectSetup; onChanged: () => Promise<void> }

/** Where the repository keeps what it brings along, and whether that may run. */
export function SharedTrustRow(props: SharedTrustRowProps) {
  const { t } = useI18n()
  const { path } = props.setup.shared
  return (
    <>
      <TrustLine {...props} />
      <p className="flex gap-2 px-3.5 py-2.5 text-meta text-muted-foreground">
        <span className="shrink-0">{t('settings.projects.shared.place')}</span>
        <span dir="ltr" title={path} className="truncate font-mono text-code">
          {path}
        </span>
      </p>
    </>
  )
}

function TrustLine({ project, setup: { shared, trust }, onChanged }: SharedTrustRowProps) {
  const { t } = useI18n()
  const [isBusy, setBusy] = useState(false)
  // Both buttons go through here. The flag disables them for the whole round, so a second click
  // can't start another change before the first has been read back.
  const run = async (change: () => Promise<unknown>) => {
    setBusy(true)
    try {
      await change()
    } catch (error) {
      toast.failure(t('settings.projects.setup.saveFailed'), error)
    }
    // Also after a failure, so that the line shows the state as it then is. `onChanged` has to
    // settle without rejecting, since the button is enabled again only after it.
    await onChanged()
    setBusy(false)
  }
  // Comes before any look at the trust: a file that can't be read as a setup offers no button,
  // only the reason.
  if (shared.status === 'invalid') {
    return <Line isWarning>{t('settings.projects.shared.invalid', { path: shared.path, reason: shared.reason ?? '' })}</Line>
  }
  // Without a hash there is nothing to allow or withdraw, so only the path remains.
  if (trust.hash === null) return null
  if (trust.trusted) {
    return (
      <Line>
        {t('settings.projects.shared.allowed')}
        <Button variant="ghost" size="sm" disabled={isBusy} onClick={() => void run(() => withdrawSharedProjectTrust(project))}>
          {t('settings.projects.shared.revoke')}
        </Button>
      </Line>
    )
  }
  // The setup may have changed since it was shown here.
  const review = async () => reviewSharedProjectTrust(project, await readProjectSetup(project))
  return (
    <Line isWarning>
      {t('settings.projects.shared.waiting')}
      <Button variant="outline" size="sm" disabled={isBusy} onClick={() => void run(review)}>
        {t('settings.projects.shared.review')}
      </Button>
    </Line>
  )
}

/**
 * `*:[button]:ms-auto` pushes a button that is a direct child to the far end, so callers pass text
 * and button side by side without a wrapper.
 */
function Line({ isWarning = false, children }: { isWarning?: boolean; children: React.ReactNode }) {
  return (
    <div
      className={
        'flex items-center gap-2 px-3.5 py-2.5 text-meta *:[button]:ms-auto ' +
        (isWarning ? 'rounded-t-lg bg-warning-background text-foreground' : 'text-muted-foreground')
      }
    >
      <Icon name={isWarning ? 'error-warning' : 'shield-check'} className={isWarning ? 'text-warning' : 'text-success'} />
      {children}
    </div>
  )
}
