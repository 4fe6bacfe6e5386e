import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { useLastShown } from '../../ui/use-last-shown'
import { titleOf } from '../rows/session-actions'
import { Answers, findFirstAnswer, NeverAskOption, Option } from './dialog-parts'
import { confirmRemoval, dismissQuestion, exportSession, useSessionQuestion, type SessionQuestion } from './session-questions'

function wordQuestion(question: SessionQuestion, t: Translate): [title: string, description: string] {
  const byCount = <Word extends string>(count: number, none: Word, one: Word, many: Word) => (count === 0 ? none : count === 1 ? one : many)
  switch (question.kind) {
    case 'session': {
      const count = question.descendantIds.length
      const texts = `sessions.sidebar.dialogs.${question.mode}Session` as const
      const description = byCount(count, 'single', 'withOneSubtask', 'withManySubtasks')
      return [t(`${texts}.title`), t(`${texts}.${description}`, { sessionTitle: titleOf(question.session), count })]
    }
    case 'bulk': {
      const count = question.sessionIds.length
      const texts = `sessions.sidebar.dialogs.${question.mode}` as const
      const title = t(`${texts}${count === 1 ? 'Session' : 'Sessions'}.title`)
      return [title, t(`${texts}Sessions.${count === 1 ? 'single' : 'plural'}Description`, { count })]
    }
    case 'folder': {
      const { folderName, subFolderCount: count, sessionCount } = question
      const description = byCount(count, sessionCount > 0 ? 'withContentsNoSubfolders' : 'single', 'withOneSubfolder', 'withManySubfolders')
      return [
        t('sessions.sidebar.dialogs.deleteFolder.title'), t(`sessions.sidebar.dialogs.deleteFolder.${description}`, { folderName, count }),
      ]
    }
    case 'export': {
      const count = question.descendantCount
      const texts = 'sessions.sidebar.session.export.dialog'
      return [t(`${texts}.title`), t(`${texts}.description${count === 1 ? 'Single' : 'Many'}`, { count })]
    }
  }
}

/** Asks before a session, a selection or a folder goes, and before an export with sub-sessions. */
export function SessionQuestionDialog() {
  const { t } = useI18n()
  const question = useSessionQuestion((state) => state.question)
  const shown = useLastShown(question)
  const [title, description] = shown ? wordQuestion(shown, t) : []
  return (
    <Dialog open={question !== null} onOpenChange={(isOpen) => !isOpen && dismissQuestion()}>
      <DialogContent
        showCloseButton={false}
        initialFocus={findFirstAnswer}
        finalFocus={() => shown?.findFocus?.() ?? true}
        className="max-w-md"
      >
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription aria-live="polite" className="text-ui wrap-anywhere">
            {description}
          </DialogDescription>
        </DialogHeader>
        {shown && (shown.kind === 'export' ? <ExportAnswers question={shown} /> : <RemovalAnswers question={shown} />)}
      </DialogContent>
    </Dialog>
  )
}

function RemovalAnswers({ question }: { question: Exclude<SessionQuestion, { kind: 'export' }> }) {
  const { t } = useI18n()
  const mode = question.kind === 'folder' ? 'delete' : question.mode
  return (
    <Answers
      action={t(`sessions.sidebar.bulkActions.${mode}`)}
      isDestructive={mode === 'delete'}
      option={question.kind !== 'folder' && <NeverAskOption />}
      onConfirm={confirmRemoval}
      onCancel={dismissQuestion}
    />
  )
}

function ExportAnswers({ question }: { question: Extract<SessionQuestion, { kind: 'export' }> }) {
  const { t } = useI18n()
  const [includeSubSessions, setIncluded] = useState(true)
  return (
    <Answers
      action={t('sessions.sidebar.session.export.dialog.confirm')}
      isDestructive={false}
      option={
        <Option label={t('sessions.sidebar.session.export.dialog.includeSubtasks')} checked={includeSubSessions} onChange={setIncluded} />
      }
      onConfirm={() => {
        if (useSessionQuestion.getState().question === question) void exportSession(question.session, includeSubSessions)
        dismissQuestion()
      }}
      onCancel={dismissQuestion}
    />
  )
}
