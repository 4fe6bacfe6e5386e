import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { askToAllow } from './withheld-parts'
import { getWithheldParts } from './worktrees-api'

type Withheld = NonNullable<Awaited<ReturnType<typeof getWithheldParts>>>

/** For a checkout with somebody else's pull request. `refs`: another text after each change of a branch. */
export function WithheldNotice({ directory, refs }: { directory: string; refs: string | undefined }) {
  const { t } = useI18n()
  const [withheld, setWithheld] = useState<{ directory: string; of: Withheld['of'] } | null>(null)
  useEffect(() => {
    let isCurrent = true
    getWithheldParts(directory).then(
      (found) => isCurrent && setWithheld(found && { directory, of: found.of }),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [directory, refs])
  if (withheld?.directory !== directory) return null
  const show = async () => (await askToAllow(directory)) && setWithheld(null)
  const action = (
    <Button size="xs" variant="outline" onClick={() => void show()}>
      {t('session.newWorktree.trust.show')}
    </Button>
  )
  const isLeftOut = withheld.of === 'checkout'
  return (
    <PanelNotice
      role="status"
      title={t(isLeftOut ? 'session.newWorktree.trust.withheld' : 'session.newWorktree.trust.incoming')}
      actions={action}
    >
      {t(isLeftOut ? 'session.newWorktree.trust.leftOut' : 'session.newWorktree.trust.incomingHint')}
    </PanelNotice>
  )
}
