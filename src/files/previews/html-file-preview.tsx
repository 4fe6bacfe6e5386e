import { useEffect, useMemo, useState } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { leadLinksOut } from '../../lib/still-page'
import { Button } from '../../ui/button'
import { IconButton } from '../../ui/icon-button'
import { leaveFocusToWriter } from '../../ui/leave-focus'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { Placeholder } from '../../ui/placeholder'
import { ArtifactInfoBar } from './artifact-info-bar'
import { usePreviewGrant } from './preview-grant'

/** Without scripts only a pressed link opens a window, and that is a page like any other. */
const stillSandbox = 'allow-popups allow-popups-to-escape-sandbox'
const runningSandbox = 'allow-scripts allow-forms allow-popups allow-popups-to-escape-sandbox allow-modals allow-downloads'

type HtmlFilePreviewProps = {
  path: string
  directory: string
  text: string
  /** Any text that changes with the file. */
  revision: string
}

/** Shows a page of the workspace. Its scripts could read the project and send it away, so they wait until somebody starts them. */
export function HtmlFilePreview({ path, directory, text, revision }: HtmlFilePreviewProps) {
  const { t } = useI18n()
  /** The leave is for this page, not for the next one that is opened. */
  const [runningPath, setRunningPath] = useState<string | null>(null)
  const [reloads, setReloads] = useState(0)
  const mayRun = runningPath === path
  const grant = usePreviewGrant({ path, directory, revision: `${revision}-${reloads}`, isStill: !mayRun })
  const isAlone = grant.status === 'alone'
  const isStill = isAlone || !mayRun
  // With an address, so that links within the page find their places.
  const ownUrl = useMemo(
    () => (isAlone ? URL.createObjectURL(new Blob([writeStillPage(text)], { type: 'text/html;charset=utf-8' })) : null),
    [isAlone, text],
  )
  useEffect(() => (ownUrl ? () => URL.revokeObjectURL(ownUrl) : undefined), [ownUrl])
  const url = grant.status === 'ready' ? grant.url : ownUrl
  // A script would carry the files of an isolated space past its gate.
  const canRun = spaceIdOfDirectory(path) === null
  const actions = !isAlone && (
    <>
      {canRun && (
        <Tooltip>
          <TooltipTrigger asChild>
            <Button variant="outline" size="xs" onClick={() => setRunningPath(isStill ? path : null)}>
              {t(isStill ? 'filesView.artifact.page.run' : 'filesView.artifact.page.stop')}
            </Button>
          </TooltipTrigger>
          <TooltipContent>{t(isStill ? 'filesView.artifact.page.runTitle' : 'filesView.artifact.page.runningTitle')}</TooltipContent>
        </Tooltip>
      )}
      <IconButton icon="refresh" label={t('filesView.artifact.page.reload')} className="size-6" onClick={() => setReloads(reloads + 1)} />
    </>
  )
  return (
    <div ref={leaveFocusToWriter} className="flex h-full min-h-0 flex-col">
      <ArtifactInfoBar
        items={[
          t(isStill ? 'filesView.artifact.page.still' : 'filesView.artifact.page.running'),
          isAlone && t('filesView.artifact.page.alone'),
        ]}
        actions={actions}
      />
      {grant.status === 'loading' && <Placeholder isBusy>{t('common.loading')}…</Placeholder>}
      {grant.status === 'error' && (
        <Placeholder isFailure title={t('filesView.artifact.page.failed')}>
          {grant.message}
        </Placeholder>
      )}
      {url && (
        <iframe
          key={url}
          src={url}
          title={t('filesView.editor.htmlPreviewTitle')}
          sandbox={isStill ? stillSandbox : runningSandbox}
          className="min-h-0 w-full flex-1 border-0"
          // Pages count on them, whatever the theme.
          style={{ background: 'white', colorScheme: 'light' }}
        />
      )}
    </div>
  )
}

/** What the server says to the browser together with a still page, in the page itself. */
function writeStillPage(text: string): string {
  const policy = "default-src data: 'unsafe-inline'; script-src 'none'; form-action 'none'"
  return `<!doctype html><meta http-equiv="content-security-policy" content="${policy}">${leadLinksOut(text)}`
}
