/*
 * Asks the server which parts of a checkout it withholds and shows a notice for as long as some
 * remain. The answer is stored with the directory it was asked for, and the notice appears only
 * while both agree. Its button hands over to askToAllow, whose yes clears the notice without
 * asking the server again.
 */
import { useEffect, useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { askToAllow } from './withheld-parts'
import { getWithheldParts } from './worktrees-api'

type Withheld = NonNullable<Awaited<ReturnType<typeof getWithheldParts>>>

/** For a checkout with somebody else's pull request. */
export function WithheldNotice({ directory, status: { refs, tracking } }: { directory: string; status: GitStatus }) {
  const { t } = useI18n()
  const [withheld, setWithheld] = useState<(Pick<Withheld, 'of' | 'from'> & { directory: string }) | null>(null)
  useEffect(() => {
    // An answer that arrives after the directory or its refs have changed is dropped. A failed
    // request leaves the last answer in place.
    let isCurrent = true
    getWithheldParts(directory).then(
      (found) => isCurrent && setWithheld(found && { directory, of: found.of, from: found.from }),
      () => {},
    )
    return () => {
      isCurrent = false
    }
    // With each change of a branch there may be something else.
  }, [directory, refs])
  // What was only begun from such work is not pulled from there.
  if (withheld?.directory !== directory || (withheld.from && withheld.from !== tracking)) return null
  // After a no or a failure askToAllow answers false, so the notice stays for another try.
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
