import type { MouseEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { openExtensionLink } from '../../kit/extension-links'
import { ownEvents } from '../../kit/rows/action-menu'
import { openWebLink } from '../../markdown/links/open-web-link'
import type { ShownWork } from '../../sessions/metadata/linked-work'
import { useUIStore } from '../../shell/ui-store'
import { useWorkLooks } from '../../source-control/items/work-looks'
import { Icon } from '../../ui/icons/icon'

/** What a session is about, and how that stands by now. */
export function LinkedWorkLines({ works }: { works: readonly ShownWork[] }) {
  const { t } = useI18n()
  return useWorkLooks(works).map(({ work, icon, color, state, title }) => (
    <p key={work.url} className="flex items-center gap-1.5 text-muted-foreground">
      <Icon name={icon} className={`size-3.5 shrink-0 ${color}`} />
      <span className="line-clamp-2">
        {[work.label, state(t)].filter(Boolean).join(' ')} · <bdi>{title}</bdi>
      </span>
    </p>
  ))
}

/** The one that needs somebody most, where there is little room. A click opens it, unless rows are being selected. */
export function LinkedWorkMark({ works, canOpen }: { works: readonly ShownWork[]; canOpen: boolean }) {
  const { t } = useI18n()
  const [first, ...others] = useWorkLooks(works)
  if (!first) return null
  const { work, icon, color, state } = first
  const open = (event: MouseEvent) => {
    event.stopPropagation()
    useUIStore.getState().setSessionSwitcherOpen(false)
    if (work.extensionId) void openExtensionLink(work.url, work.extensionId)
    else openWebLink(work.url)
  }
  // No button: it stands in that of the row, of whose name it is a part. For keys, the session's work status has the same links.
  return (
    <span
      className={`flex shrink-0 items-center gap-0.5 ${canOpen ? 'cursor-pointer hover:text-foreground hover:underline' : ''}`}
      {...(canOpen && { ...ownEvents, onClick: open })}
    >
      <Icon name={icon} aria-label={state(t) || undefined} className={`size-3 ${color}`} />
      <bdi className="max-w-20 truncate">{work.label}</bdi>
      {others.length > 0 && <span dir="ltr">+{others.length}</span>}
    </span>
  )
}
