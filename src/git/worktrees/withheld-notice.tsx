import { useEffect, useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { askToAllow } from './withheld-parts'
import { getWithheldParts } from './worktrees-api'

/** For a worktree with somebody else's pull request. */
export function WithheldNotice({ directory }: { directory: string }) {
  const { t } = useI18n()
  const [withheldIn, setWithheldIn] = useState<string | null>(null)
  useEffect(() => {
    let isCurrent = true
    getWithheldParts(directory).then(
      (withheld) => isCurrent && setWithheldIn(withheld ? directory : null),
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [directory])
  if (withheldIn !== directory) return null
  const show = async () => (await askToAllow(directory)) && setWithheldIn(null)
  const action = (
    <Button size="xs" variant="outline" onClick={() => void show()}>
      {t('session.newWorktree.trust.show')}
    </Button>
  )
  return (
    <PanelNotice role="status" title={t('session.newWorktree.trust.withheld')} actions={action}>
      {t('session.newWorktree.trust.withheldHint')}
    </PanelNotice>
  )
}
