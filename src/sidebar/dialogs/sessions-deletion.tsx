/*
 * Asks whether the requested sessions should be deleted, and keeps the dialog open while the
 * deletion runs. Their archive state is noted on mount and compared at confirmation, so that
 * sessions restored in between are spared. The dialog closes when the deletion reports success or
 * nothing is left to delete, and otherwise becomes usable again.
 */
import { useState } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { isArchived } from '../../sessions/lists/session-lists'
import { listDescendants } from '../rows/descendants'
import { DeletionFrame, SessionList, type DeletionProps } from './deletion-frame'
import { deleteRequestedSessions } from './deletions'
import { Answers, NeverAskOption } from './dialog-parts'

/**
 * Undefined for a session that isn't known. `confirm` compares with `false`, so it spares known
 * sessions that have left the archive, not those that have vanished.
 */
function isInArchive(sessionId: string): boolean | undefined {
  const session = useGlobalSessions.getState().entityById.get(sessionId)
  return session && isArchived(session)
}

export function SessionsDeletion({ request, isOpen, onClose }: DeletionProps) {
  const { t } = useI18n()
  const { sessions, dateLabel = '' } = request
  const [isDeleting, setDeleting] = useState(false)
  // Computed once per mount. Were it computed anew on later renders, a restored session would no
  // longer be in `archivedIds`, and `confirm` would delete it.
  const [{ archivedIds, subSessionCount }] = useState(() => {
    const ids = sessions.map(({ id }) => id)
    return { archivedIds: new Set(ids.filter(isInArchive)), subSessionCount: listDescendants(ids, { includeArchived: true }).length }
  })

  const confirm = async () => {
    // What was restored in another window meanwhile is wanted again.
    const left = sessions.filter(({ id }) => !(archivedIds.has(id) && isInArchive(id) === false))
    // While this is set the frame can't be closed. It is reset just on the path where the dialog
    // stays open.
    setDeleting(true)
    const acknowledge = { label: t('sessions.sidebar.sessionDialogs.ok'), onClick: () => {} }
    // When nothing went, it can be tried again.
    if (left.length === 0 || (await deleteRequestedSessions({ ...request, sessions: left }, { action: acknowledge }))) onClose()
    else setDeleting(false)
  }

  const count = sessions.length
  // The keys are put together from count and date: three sessions with a date label use
  // `descriptionManyWithDate`, one without it uses `descriptionOne`.
  const texts = 'sessions.sidebar.dialogs.sessionDelete'
  const action = t(`sessions.sidebar.dialogs.${count === 1 ? 'deleteSession' : 'deleteSessions'}.titleAction`)
  return (
    <DeletionFrame
      request={request}
      isOpen={isOpen}
      title={action}
      description={t(`${texts}.description${count === 1 ? 'One' : 'Many'}${dateLabel ? 'WithDate' : ''}`, { count, dateLabel })}
      answers={
        <Answers
          action={isDeleting ? t('sessions.sidebar.sessionDialogs.actions.deleting') : action}
          isDestructive
          isBusy={isDeleting}
          option={<NeverAskOption />}
          onConfirm={() => void confirm()}
          onCancel={onClose}
        />
      }
      onClose={() => !isDeleting && onClose()}
    >
      <SessionList sessions={sessions} />
      <p className="text-meta text-muted-foreground">
        {subSessionCount > 0 && `${t(`${texts}.${subSessionCount === 1 ? 'oneSubtask' : 'manySubtasks'}`, { count: subSessionCount })} `}
        {t('sessions.sidebar.sessionDialogs.delete.note')}
      </p>
    </DeletionFrame>
  )
}
