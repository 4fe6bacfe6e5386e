/*
 * Puts a question from the store on screen, around the title, description, answers and body that
 * the caller supplies. The device decides the shape: a sheet on mobile, tablet or touch-only
 * devices, a dialog elsewhere. In both shapes, closing ends in dismissQuestion, which clears the
 * store, while visibility comes from `isOpen` alone. SessionList is a short list that callers can
 * put in the body.
 */
import { useState, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SessionRecord } from '../../runtime/opencode/records'
import { useDeviceInfo } from '../../runtime/platform'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { rememberFocus } from '../../ui/row-focus'
import { titleOf } from '../rows/session-actions'
import { findFirstAnswer } from './dialog-parts'
import { dismissQuestion, type SessionQuestion } from './question-store'

/**
 * Picks one member of the union by its `kind`: QuestionProps<'worktree'> has a question with
 * `worktree` and `sessions`, so a dialog needs no narrowing of its own.
 */
export type QuestionProps<Kind extends SessionQuestion['kind']> = { question: Extract<SessionQuestion, { kind: Kind }>; isOpen: boolean }

const listedSessions = 5

export function SessionList({ sessions }: { sessions: readonly Pick<SessionRecord, 'id' | 'title'>[] }) {
  const { t } = useI18n()
  // With 7 sessions the first five are listed and `more` is 2. With five or fewer it is zero or
  // negative, and the closing line is left out.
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

type QuestionFrameProps = {
  question: SessionQuestion
  isOpen: boolean
  title: string
  description: string
  answers: ReactNode
  children?: ReactNode
}

/** A dialog, or for fingers a sheet. */
export function QuestionFrame({ question, isOpen, title, description, answers, children }: QuestionFrameProps) {
  const { t } = useI18n()
  const { isMobile, isTablet, hasTouchOnlyPointer } = useDeviceInfo()
  // The initializer runs once per mount. Later renders keep its result, even when the question
  // object has been replaced by one that is asked anew.
  const [findFocus] = useState(() => rememberFocus(question.findFocus))
  // Only a worktree in which nothing writes any more can be compared with what the user was told.
  const text = question.kind === 'worktree' ? 'sessions.sidebar.dialogs.worktreeDelete.hasChanged' : 'dialog.common.hasChanged'
  const change = question.hasChanged && (
    <p role="alert" className="text-warning">
      {t(text)}
    </p>
  )
  if (isMobile || isTablet || hasTouchOnlyPointer) {
    return (
      <MobileOverlay open={isOpen} title={title} footer={answers} onClose={dismissQuestion}>
        <div className="flex flex-col gap-3">
          {change}
          <p className="wrap-anywhere text-muted-foreground">{description}</p>
          {children}
        </div>
      </MobileOverlay>
    )
  }
  // Opening is left to `isOpen`. Only the wish to close is passed on, to the store.
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && dismissQuestion()}>
      <DialogContent showCloseButton={false} initialFocus={findFirstAnswer} finalFocus={findFocus} className="max-w-md">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          {change}
          <DialogDescription className="wrap-anywhere">{description}</DialogDescription>
        </DialogHeader>
        {children}
        {answers}
      </DialogContent>
    </Dialog>
  )
}
