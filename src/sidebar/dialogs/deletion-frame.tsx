/*
 * Draws the outer parts that deletion dialogs share: a frame that takes title, description, body
 * and answers from its caller, and a short list of the sessions concerned. The frame picks a sheet
 * or a dialog by device. Whether it is open is for the caller to decide; a wish to close it goes
 * out through onClose.
 */
import { useState, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useDeviceInfo } from '../../runtime/platform'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { rememberFocus } from '../rows/row-focus'
import { titleOf } from '../rows/session-actions'
import { findFirstAnswer } from './dialog-parts'
import type { DeletionRequest } from './dialog-requests'

export type DeletionProps = { request: DeletionRequest; isOpen: boolean; onClose(): void }

const listedSessions = 5

export function SessionList({ sessions }: Pick<DeletionRequest, 'sessions'>) {
  const { t } = useI18n()
  // With 7 sessions, 5 are listed and the last row counts 2 more; with 5 or fewer this is zero or
  // negative and the row is left out.
  const more = sessions.length - listedSessions
  return (
    <ul className="flex flex-col gap-0.5 rounded-lg border px-3 py-2">
      {sessions.slice(0, listedSessions).map((session) => (
        <li key={session.id} className="truncate">
          <bdi>{titleOf(session)}</bdi>
        </li>
      ))}
      {more > 0 && <li className="text-muted-foreground">{t('sessions.sidebar.dialogs.sessionList.more', { count: more })}</li>}
    </ul>
  )
}

type DeletionFrameProps = DeletionProps & { title: string; description: string; answers: ReactNode; children: ReactNode }

/** A dialog, or for fingers a sheet. */
export function DeletionFrame({ request, isOpen, title, description, answers, children, onClose }: DeletionFrameProps) {
  const { isMobile, isTablet, hasTouchOnlyPointer } = useDeviceInfo()
  // The initializer runs once, on mount, so later renders keep the same finder even if the request
  // changes.
  const [findFocus] = useState(() => rememberFocus(request.findFocus))
  if (isMobile || isTablet || hasTouchOnlyPointer) {
    return (
      <MobileOverlay open={isOpen} title={title} footer={answers} onClose={onClose}>
        <div className="flex flex-col gap-3">
          <p className="text-muted-foreground">{description}</p>
          {children}
        </div>
      </MobileOverlay>
    )
  }
  // Only closing is passed on; opening comes from isOpen alone.
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <DialogContent initialFocus={findFirstAnswer} finalFocus={findFocus}>
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription className="text-ui">{description}</DialogDescription>
        </DialogHeader>
        {children}
        {answers}
      </DialogContent>
    </Dialog>
  )
}
