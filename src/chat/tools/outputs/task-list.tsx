/*
 * Draws the agent's tasks as an ordered list in the order given. The status of each task picks its
 * icon, its colours and the spoken label.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import type { Task, TaskStatus } from '../../../runtime/opencode/tool-calls/tool-call-summary'
import { Icon, type IconName } from '../../../ui/icons/icon'

import { ToolOutputSurface } from '../body/output-surface'

/**
 * The Record type demands an entry for each TaskStatus, so a new status does not compile until it
 * has a look here. It also needs a text under chat.toolPart.task, because that key is put together
 * from the status.
 */
const looks: Record<TaskStatus, { icon: IconName; iconClass: string; textClass: string }> = {
  pending: { icon: 'checkbox-blank-circle', iconClass: 'text-faint-foreground', textClass: '' },
  in_progress: { icon: 'arrow-right', iconClass: 'text-primary', textClass: 'font-medium' },
  completed: { icon: 'check', iconClass: 'text-success', textClass: 'text-muted-foreground' },
  cancelled: { icon: 'close', iconClass: 'text-faint-foreground', textClass: 'text-muted-foreground line-through' },
}

/** What the agent is about to do, and how far it is. */
export function TaskList({ tasks }: { tasks: readonly Task[] }) {
  const { t } = useI18n()
  return (
    <ToolOutputSurface label={t('chat.toolPart.output')}>
      <ol className="px-3 py-1.5">
        {tasks.map(({ content, status }, index) => {
          // The icon carries the status as its label, as a screen reader would not learn it from
          // colour or a struck-out line. Rows hold no state, so the index will do as key even when
          // two tasks read the same.
          const { icon, iconClass, textClass } = looks[status]
          return (
            <li key={index} className="flex gap-2 py-0.5">
              <span role="img" aria-label={t(`chat.toolPart.task.${status}`)} className="flex h-5 items-center">
                <Icon name={icon} className={`size-3.5 ${iconClass}`} />
              </span>
              <bdi className={`min-w-0 wrap-anywhere ${textClass}`}>{content}</bdi>
            </li>
          )
        })}
      </ol>
    </ToolOutputSurface>
  )
}
