/*
 * Shows the question that is waiting in the question store, in a dialog that fits its kind.
 * Removals of a session, a selection or a folder share one component, which gets its texts from
 * wordRemoval and leaves the work to confirmRemoval. An export also asks about sub-sessions and
 * starts exportSession itself, and worktrees have a component of their own. Cancelling a removal
 * or an export goes to dismissQuestion.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import type { Translate } from '../../i18n/translate'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { useLastShown } from '../../ui/use-last-shown'
import { titleOf } from '../rows/session-actions'
import { Answers, NeverAskOption, Option } from './dialog-parts'
import { QuestionFrame, SessionList, type QuestionProps } from './question-frame'
import { dismissQuestion, useIsItsTurn, useSessionQuestion } from './question-store'
import { confirmRemoval, exportSession } from './session-questions'
import { WorktreeQuestion } from './worktree-question'

/** Asks before a session, a selection, a folder or a worktree goes, and before an export with sub-sessions. The window has one. */
export function SessionQuestionDialog() {
  const asked = useSessionQuestion()
  const isItsTurn = useIsItsTurn()
  const shown = useLastShown(isItsTurn && asked.question ? asked : null)
  if (!shown?.question) return null
  // Each question gets a dialog of its own, with nothing ticked and nothing known of the one before.
  const { question, count } = shown
  // Worked out from the question as it is now, not from shown, so a dialog can still be drawn
  // while it counts as closed.
  const isOpen = isItsTurn && asked.question !== null
  if (question.kind === 'worktree') return <WorktreeQuestion key={count} {...{ question, isOpen }} />
  if (question.kind === 'export') return <ExportQuestion key={count} {...{ question, isOpen }} />
  return <RemovalQuestion key={count} {...{ question, isOpen }} />
}

/**
 * The kinds that RemovalQuestion can word; worktrees and exports are dealt with before it is
 * reached.
 */
type RemovalKind = 'session' | 'bulk' | 'folder'

/** Sub-sessions show below the session that they worked for. */
function listTopmost({ chosen }: QuestionProps<'bulk'>['question']) {
  // If a is chosen along with b, whose parent is a, only a remains. If b is chosen alone it stays,
  // as its parent isn't in the set.
  const ids = new Set(chosen.map(({ id }) => id))
  return chosen.filter(({ parentID }) => !parentID || !ids.has(parentID))
}

/**
 * The switch has a case for each RemovalKind. A kind added without one would let the function end
 * without a return, which strict type checking reports.
 */
function wordRemoval(question: QuestionProps<RemovalKind>['question'], t: Translate): [title: string, description: string] {
  switch (question.kind) {
    case 'session': {
      const count = question.descendantIds.length
      const { directory: folder } = question.session
      // Nothing else leads to them any more.
      if (question.mode === 'delete' && count === 0 && isInChatDirectory(folder)) {
        const text = t('sessions.sidebar.dialogs.deleteSession.withoutProject', { sessionTitle: titleOf(question.session), folder })
        return [t('sessions.sidebar.dialogs.deleteSession.title'), text]
      }
      // The mode is part of the key: deleting a session without descendants, outside a chat
      // directory, reads 'deleteSession.single'.
      const texts = `sessions.sidebar.dialogs.${question.mode}Session` as const
      const description = count === 0 ? 'single' : byCount(count, 'withOneSubtask', 'withManySubtasks')
      return [t(`${texts}.title`), t(`${texts}.${description}`, { sessionTitle: titleOf(question.session), count })]
    }
    case 'bulk': {
      // Sub-sessions chosen along with their parent aren't counted here; RemovalQuestion gives
      // their number on a line of its own.
      const count = listTopmost(question).length
      const texts = `sessions.sidebar.dialogs.${question.mode}` as const
      // The title has one group of texts for a single session and one for several, while both
      // descriptions sit under the plural group.
      const title = t(`${texts}${byCount(count, 'Session', 'Sessions')}.title`)
      return [title, t(`${texts}Sessions.${byCount(count, 'single', 'plural')}Description`, { count })]
    }
    case 'folder': {
      const { folderName, subFolderIds, sessionCount } = question
      // Subfolders decide first: with none of them and 4 sessions the text is
      // 'withContentsNoSubfolders', with neither it is 'single'.
      const count = subFolderIds.length
      const withoutFolders = sessionCount > 0 ? 'withContentsNoSubfolders' : 'single'
      const description = count === 0 ? withoutFolders : byCount(count, 'withOneSubfolder', 'withManySubfolders')
      return [
        t('sessions.sidebar.dialogs.deleteFolder.title'),
        t(`sessions.sidebar.dialogs.deleteFolder.${description}`, { folderName, count }),
      ]
    }
  }
}

function RemovalQuestion({ question, isOpen }: QuestionProps<RemovalKind>) {
  const { t } = useI18n()
  const [title, description] = wordRemoval(question, t)
  // A folder counts as a deletion, so it gets the destructive button and no offer to stop asking.
  const mode = question.kind === 'folder' ? 'delete' : question.mode
  const runCount = question.kind === 'folder' ? 0 : question.runIds.length
  const topmost = question.kind === 'bulk' ? listTopmost(question) : []
  // With 5 session ids and 2 topmost sessions, the note below speaks of 3 sub-sessions.
  const subSessionCount = question.kind === 'bulk' ? question.sessionIds.length - topmost.length : 0
  const answers = (
    <Answers
      action={t(`sessions.sidebar.bulkActions.${mode}`)}
      isDestructive={mode === 'delete'}
      option={mode === 'archive' && <NeverAskOption />}
      onConfirm={confirmRemoval}
      onCancel={dismissQuestion}
    />
  )
  return (
    <QuestionFrame {...{ question, isOpen, title, description, answers }}>
      {topmost.length > 0 && <SessionList sessions={topmost} />}
      {subSessionCount > 0 && (
        <p className="text-meta text-muted-foreground">
          {t(`sessions.sidebar.dialogs.subSessions.${byCount(subSessionCount, 'one', 'many')}`, { count: subSessionCount })}
        </p>
      )}
      {runCount > 0 && (
        <p className="text-warning">{t(`sessions.sidebar.dialogs.atWork.${byCount(runCount, 'one', 'many')}`, { count: runCount })}</p>
      )}
    </QuestionFrame>
  )
}

function ExportQuestion({ question, isOpen }: QuestionProps<'export'>) {
  const { t } = useI18n()
  // Ticked at first, so confirming at once exports the sub-sessions too.
  const [includeSubSessions, setIncluded] = useState(true)
  const count = question.descendantCount
  const texts = 'sessions.sidebar.session.export.dialog'
  const answers = (
    <Answers
      action={t(`${texts}.confirm`)}
      isDestructive={false}
      option={<Option label={t(`${texts}.includeSubtasks`)} checked={includeSubSessions} onChange={setIncluded} />}
      onConfirm={() => {
        // A press that reaches a dialog no longer open exports nothing.
        if (isOpen) void exportSession(question.session, includeSubSessions)
        dismissQuestion()
      }}
      onCancel={dismissQuestion}
    />
  )
  const description = t(`${texts}.description${byCount(count, 'Single', 'Many')}`, { count })
  return <QuestionFrame {...{ question, isOpen, description, answers }} title={t(`${texts}.title`)} />
}
