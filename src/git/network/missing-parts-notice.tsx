/*
 * Shows a warning above a checkout when submodules or large files are missing from it, with a
 * button that fetches them. The status and the remotes in the transfers store are combined with
 * the server's answer about checkout parts, which an effect keeps in local state. The button
 * starts a hydrate transfer; its progress comes back through the same store, hides the notice and,
 * once over, has the parts asked for again.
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

type Missing = { outdated: readonly string[]; isLargeMissing: boolean }
const nothing: Missing = { outdated: [], isLargeMissing: false }

/**
 * Git leaves submodules where they are when a merge or another branch wants others of their commits, and lists them as changed. Large
 * files stay away where it could not sign in.
 */
export function MissingPartsNotice({ directory: path, status }: { directory: string; status: GitStatus }) {
  const { t } = useI18n()
  const directory = normalizePath(path)
  // Joined into one string because the effect compares its dependencies by identity: a new array
  // on each render would ask the server each time. A submodule with something staged is left out.
  const changed = status.files
    .flatMap(({ path: file, index, nested }) => (nested === 'submodule' && index === ' ' ? [file] : []))
    .join('\n')
  const isBusy = useTransfersStore((state) => isUnderWay(state.transfers.get(directory)))
  const remote = useTransfersStore((state) => findPrimaryRemote(state.remotes.get(directory) ?? [], status.tracking))
  const [{ outdated, isLargeMissing }, setMissing] = useState<Missing>(nothing)
  const { commit } = status
  useEffect(() => {
    if (isBusy) return
    let isCurrent = true
    getCheckoutParts(directory).then(
      ({ parts, bringsLarge = false }) => {
        const missing = parts.filter((part) => part.missing > 0)
        const paths = missing.flatMap(({ kind, path }) => (kind === 'submodule' && path ? path : []))
        const isLargeMissing = bringsLarge && missing.some(({ kind }) => kind === 'lfs')
        // Only submodules that are both changed and missing count: with "a" and "b" changed, "b"
        // and "c" missing, just "b" remains. An empty `changed` splits into one empty string,
        // which matches no path.
        if (isCurrent) setMissing({ outdated: paths.filter((part) => changed.split('\n').includes(part)), isLargeMissing })
      },
      () => {},
    )
    return () => {
      isCurrent = false
    }
  }, [directory, changed, commit, isBusy])
  if ((outdated.length === 0 && !isLargeMissing) || isBusy) return null
  const update = remote && (
    <Button
      size="xs"
      variant="outline"
      onClick={() => void runTransfer(directory, { operation: 'hydrate', from: { remote: remote.name, endpoint: remote.fetch } })}
    >
      {t(outdated.length > 0 ? 'gitView.hydration.update' : 'gitView.hydration.retry')}
    </Button>
  )
  // Outdated submodules take precedence, so large files get their own notice only when there are
  // none.
  if (outdated.length === 0) {
    return (
      <PanelNotice role="status" tone="warning" title={t('gitView.hydration.largeMissing')} actions={update}>
        {t('gitView.hydration.largeMissingHint')}
      </PanelNotice>
    )
  }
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
