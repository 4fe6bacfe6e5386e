/*
 * Shows the output of the setup command at which a space's setup stopped, and offers to run the
 * setup again. The output is read from the server, while the space prop tells whether a rerun is
 * possible and which domains were wanted. If the shell did not find a program, its name is picked
 * out of the output and shown above it.
 */
import { useCallback } from 'react'
import { flattenTerminalOutput } from '../../chat/tools/terminal-output'
import { setupOutput, type SpaceEntry } from '../../contract/spaces'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { callServer } from '../../runtime/call-server'
import { Button } from '../../ui/button'
import { DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { LinkButton } from '../../ui/link-button'
import { Spinner } from '../../ui/spinner'
import { runSpaceAction } from '../state/space-actions'
import { closeSpaceDialog, openSpaceDialog } from '../state/spaces-store'
import { findMissingProgram } from './missing-program'
import { useRead } from '../../kit/use-read'

/** What the setup command has printed at which the setup of a space ended. */
export function SetupOutput({ space: { id, name, state, setup, wantedDomains } }: { space: SpaceEntry }) {
  const { t } = useI18n()
  // Another failure has another output.
  const failedAt = setup?.state === 'failed' ? `${setup.index} ${setup.command}` : ''
  // The identity of this callback drives the read. For a failure at index 2 of "npm ci" failedAt
  // is "2 npm ci"; in other states it is empty, so a rerun that fails at the same command still
  // passes through a different value.
  const read = useCallback(
    (signal: AbortSignal) => {
      return callServer(`/api/spaces/${id}/setup`, setupOutput, { signal })
    },
    // oxlint-disable-next-line react-hooks/exhaustive-deps -- read anew when it changes
    [id, t, failedAt],
  )
  const { value, failure } = useRead(read)
  const missing = value?.setup?.exitCode === 127 ? findMissingProgram(value.output ?? '') : null
  // The index counts from zero: index 1 of 3 is shown as command 2 of 3. The defaults keep that
  // line hidden until the read has a value.
  const { index = 0, total = 1 } = value?.setup ?? {}
  // The dialog closes without waiting for the action, as the output in it belongs to the earlier
  // run.
  const runAgain = () => {
    closeSpaceDialog()
    void runSpaceAction(id, 'setup')
  }
  return (
    <>
      <DialogHeader>
        <DialogTitle>{t('spaces.setup.output.title', { name })}</DialogTitle>
      </DialogHeader>
      {!value && !failure && <Spinner />}
      {failure && (
        <p role="alert" className="text-error">
          {failure}
        </p>
      )}
      {missing && <p>{t('spaces.setup.output.notFound', { program: missing })}</p>}
      {total > 1 && <p className="text-muted-foreground">{t('spaces.setup.output.command', { current: index + 1, total })}</p>}
      {value?.setup && (
        <pre dir="ltr" className="max-h-[50vh] overflow-auto rounded-md bg-active p-3 font-mono text-meta break-words whitespace-pre-wrap">
          <span className="text-muted-foreground">$ </span>
          {value.setup.command}
          {'\n'}
          {flattenTerminalOutput(value.output ?? '')}
        </pre>
      )}
      {value && !value.output && <p className="text-muted-foreground">{t('spaces.setup.output.empty')}</p>}
      {value?.setup?.timedOut && <p className="text-warning">{t('spaces.setup.output.timedOut')}</p>}
      {wantedDomains.length > 0 && (
        <p className="text-warning">
          {t('spaces.wanted.text', { domain: formatList(wantedDomains) })}{' '}
          <LinkButton type="button" onClick={() => openSpaceDialog('access', id)}>
            {t('spaces.wanted.decide')}
          </LinkButton>
        </p>
      )}
      <DialogFooter>
        <Button type="button" variant="outline" size="sm" disabled={state !== 'running' || setup?.state === 'running'} onClick={runAgain}>
          {t('spaces.actions.setup')}
        </Button>
        <Button type="button" size="sm" onClick={closeSpaceDialog}>
          {t('spaces.setup.output.close')}
        </Button>
      </DialogFooter>
    </>
  )
}
