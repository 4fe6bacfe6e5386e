/*
 * Shows the request of `sharedTrustQuestion` as a dialog and answers it with 'trust' or 'skip'. A
 * request opens the dialog and its absence closes it; only the confirming button answers 'trust',
 * while the other button and any other way of closing answer 'skip'. Names and commands pass
 * through `revealHiddenCharacters` before `Lines` draws them.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { Button } from '../button'
import { ConfirmingButton } from './confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from './dialog'
import { sharedTrustQuestion } from './shared-trust'
import { useLastShown } from '../use-last-shown'

/** Asks whether the commands that come with a project may run. One lies in every window, above all other dialogs. */
export function SharedTrustDialog() {
  const { t } = useI18n()
  const request = sharedTrustQuestion.useRequest()
  // `request` is null as soon as the question is answered, while the dialog still fades out, so
  // the contents come from `useLastShown`. Where that has nothing yet, the defaults give two empty
  // lists.
  const { runsIn, sharedPath: path = '', setupCommands = [], actions = [] } = useLastShown(request) ?? {}
  // The trust button gets the live `request` as its `question`, so its wait before it takes a
  // press belongs to what is being asked now. The skip button takes a press at once.
  return (
    <Dialog open={request !== null} onOpenChange={(open) => !open && sharedTrustQuestion.answer('skip')}>
      <DialogContent layerClassName="z-70" backdropProps={{ className: 'z-70' }}>
        <DialogHeader>
          <DialogTitle>{t('projects.sharedTrust.title')}</DialogTitle>
          <DialogDescription className="wrap-anywhere">
            {runsIn === 'space' ? t('spaces.sharedTrust.description', { path }) : t('projects.sharedTrust.description', { path })}
          </DialogDescription>
        </DialogHeader>
        <Lines label={t('projects.sharedTrust.setupCommands')} lines={setupCommands.map(revealHiddenCharacters)} />
        <Lines
          label={t('projects.sharedTrust.actions')}
          lines={actions.map(({ name, command }) => (
            <>
              <span className="font-sans text-ui text-foreground">{revealHiddenCharacters(name)}</span> {revealHiddenCharacters(command)}
            </>
          ))}
        />
        <DialogFooter>
          <Button variant="ghost" size="sm" onClick={() => sharedTrustQuestion.answer('skip')}>
            {t('projects.sharedTrust.skip')}
          </Button>
          <ConfirmingButton question={request} onClick={() => sharedTrustQuestion.answer('trust')}>
            {t('projects.sharedTrust.trust')}
          </ConfirmingButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/** All of them, without a scroll bar of their own: only the whole dialog scrolls, and its buttons stand at the end. */
function Lines({ label, lines }: { label: string; lines: ReactNode[] }) {
  // Projects may bring only commands or only actions; the label of an empty list goes with it.
  if (lines.length === 0) return null
  // Commands read from left to right in every language of the window. Their spaces and line breaks
  // are kept, and a long one wraps instead of running out of the box.
  return (
    <div className="flex flex-col gap-1">
      <div className="text-meta font-medium">{label}</div>
      <ul dir="ltr" className="rounded-lg bg-muted px-3 py-2 font-mono text-code text-muted-foreground">
        {lines.map((line, index) => (
          <li key={index} className="wrap-anywhere whitespace-pre-wrap">
            {line}
          </li>
        ))}
      </ul>
    </div>
  )
}
