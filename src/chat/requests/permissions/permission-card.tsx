/*
 * Draws one waiting permission request as a card of its own: the request's announcement, its
 * content in a scrolling, focusable group, and the answers below that. Once the answer is sent,
 * nothing is drawn.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import { useAnswerState } from '../answer-state'
import { RequestCard } from '../request-frames'
import { PermissionAnnouncement } from './permission-body'
import { PermissionPrompt, PermissionToolLabel } from './permission-prompt'

export function PermissionCard({ permission }: { permission: PermissionRequest }) {
  const { t } = useI18n()
  // Only 'sent' removes the card. While an answer is under way or has failed, PermissionPrompt
  // still has a spinner or an error to show in it.
  if (useAnswerState(permission.id) === 'sent') return null
  const aside = <PermissionToolLabel permission={permission} />
  return (
    <RequestCard icon="question" title={t('chat.permissionCard.title')} sessionId={permission.sessionID} aside={aside}>
      <PermissionAnnouncement permission={permission} />
      <PermissionPrompt
        permission={permission}
        frame={(body) => (
          <div
            role="group"
            aria-label={t('chat.permissionCard.request')}
            tabIndex={0}
            className="max-h-[60vh] overflow-y-auto px-3 -outline-offset-2"
          >
            {body}
          </div>
        )}
      />
    </RequestCard>
  )
}
