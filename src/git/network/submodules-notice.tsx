/*
 * Warns about submodules that are listed as changed and whose commits the server reports as
 * missing, and offers to fetch them. An effect asks for the checkout parts and keeps the matching
 * paths in local state, from which the notice is drawn. The transfers store supplies the remote to
 * fetch from and tells whether a transfer runs, during which nothing is asked or shown.
 */
import { useEffect, useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { Button } from '../../ui/button'
import { PanelNotice } from '../../ui/panel-notice'
import { findPrimaryRemote } from '../identities/choose-identity'
import { getCheckoutParts } from '../identities/identities-api'
import { runTransfer } from './run-transfer'
import { isUnderWay, useTransfersStore } from './transfers-store'

/** Git leaves submodules where they are when a merge or another branch wants others of their commits, and lists them as changed. */
export function SubmodulesNotice({ directory: path, status }: { directory: string; status: GitStatus }) {
  const { t } = useI18n()
  const directory = normalizePath(path)
  const changed = status.files
    .flatMap(({ path: file, index, nested }) => (nested === 'submodule' && index === ' ' ? [file] : []))
    .join('\n')
  const isBusy = useTransfersStore((state) => isUnderWay(state.transfers.get(directory)))
  const remote = useTransfersStore((state) => findPrimaryRemote(state.remotes.get(directory) ?? [], status.tracking))
  const [outdated, setOutdated] = useState<readonly string[]>([])
  const { commit } = status
  // `commit` and `isBusy` are dependencies so that a new commit or the end of a transfer asks
  // again, even if the list of changed submodules reads the same.
  useEffect(() => {
    if (isBusy) return
    let isCurrent = true
    const show = (paths: readonly string[]) => isCurrent && setOutdated(paths)
    // Without changed submodules nothing could match, so the old result is cleared without a
    // request.
    if (changed === '') show([])
    else {
      getCheckoutParts(directory).then(
        ({ parts }) => {
          const missing = parts.flatMap((part) => (part.kind === 'submodule' && part.path && part.missing > 0 ? [part.path] : []))
          show(missing.filter((part) => changed.split('\n').includes(part)))
        },
        () => {},
      )
    }
    // An answer that arrives after the folder or status has moved on must not overwrite the newer
    // one.
    return () => {
      isCurrent = false
    }
  }, [directory, changed, commit, isBusy])
  if (outdated.length === 0 || isBusy) return null
  // With no remote known, the notice still shows, but without a button.
  const update = remote && (
    <Button
      size="xs"
      variant="outline"
      onClick={() => void runTransfer(directory, { operation: 'hydrate', from: { remote: remote.name, endpoint: remote.fetch } })}
    >
      {t('gitView.hydration.update')}
    </Button>
  )
  const title =
    outdated.length === 1
      ? t('gitView.hydration.outdatedSingle', { path: outdated[0]! })
      : t('gitView.hydration.outdated', { count: outdated.length })
  return (
    <PanelNotice role="status" tone="warning" title={title} actions={update}>
      {t('gitView.hydration.outdatedHint')}
    </PanelNotice>
  )
}
