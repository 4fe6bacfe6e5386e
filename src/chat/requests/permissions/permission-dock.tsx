/*
 * Shows the waiting permission requests one at a time in a panel that can be collapsed. The
 * selection is kept as an id and turned into an index on each render, so it survives changes to
 * the list. New requests, the id in `wantedId` and the step dots all set that one selection.
 * Expanded, PermissionPrompt takes the answer keys; collapsed, ExpandOnKey takes them.
 */
import { useMemo, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import type { PermissionRequest } from '../../../runtime/opencode/records'
import { useNewRequestEffect } from '../../../sync/sync-hooks'
import { useCollapsed } from '../gives-way'
import { DockAside, DockBody, DockPanel, DockProgress, DockToggle, RequestContent, RequestTitle, StepDots } from '../request-frames'
import { PermissionAnnouncement } from './permission-body'
import { usePermissionKeys } from './permission-keys'
import { PermissionPrompt, PermissionToolLabel, permissionToolName } from './permission-prompt'

type PermissionDockProps = {
  permissions: readonly PermissionRequest[]
  /** The request that the user came for. */
  wantedId: string | null
  givesWay: boolean
}

/** Pages through the waiting requests, of which there is at least one. */
export function PermissionDock({ permissions, wantedId, givesWay }: PermissionDockProps) {
  const { t } = useI18n()
  const [selectedId, setSelectedId] = useState<string>()
  const [collapsed, setCollapsed] = useCollapsed(givesWay)
  const ids = useMemo(() => permissions.map(({ id }) => id), [permissions])
  // A new request comes to the front and resets the panel to collapsed or open, whatever the user
  // had chosen for the one before.
  useNewRequestEffect(ids, (id) => {
    setSelectedId(id)
    setCollapsed(givesWay)
  })
  const [followedId, setFollowedId] = useState(wantedId)
  // State is set while rendering, so React renders again before it paints the old request.
  // `followedId` makes this happen once per change of `wantedId`; without it the user could not
  // page away.
  if (wantedId !== followedId) {
    setFollowedId(wantedId)
    if (wantedId !== null && ids.includes(wantedId)) setSelectedId(wantedId)
  }
  // An id that is gone, or none yet, gives -1 and so the first request. The assertion below relies
  // on the list not being empty.
  const index = Math.max(0, ids.indexOf(selectedId ?? ''))
  const permission = permissions[index]!
  const steps = permissions.map((one, at) => ({
    label: t('chat.permissionDock.stepAria', { index: at + 1, tool: permissionToolName(one) }),
  }))

  const tool = <PermissionToolLabel permission={permission} />
  const header = (
    <>
      <DockToggle
        collapsed={collapsed}
        label={t(collapsed ? 'chat.permissionDock.expandAria' : 'chat.permissionDock.collapseAria')}
        onToggle={() => setCollapsed(!collapsed)}
      >
        <RequestTitle icon="question" title={t('chat.permissionCard.title')} sessionId={permission.sessionID} />
        <DockProgress current={index + 1} total={permissions.length} />
      </DockToggle>
      {collapsed ? (
        tool
      ) : (
        <DockAside>
          <StepDots steps={steps} current={index} onSelect={(at) => setSelectedId(ids[at])} />
          {tool}
        </DockAside>
      )}
    </>
  )
  // The key mounts the content anew for each request, so what was seen or armed for one doesn't
  // carry over to the next.
  return (
    <DockPanel header={header} compact={collapsed} ariaLabel={t('chat.permissionCard.title')}>
      <RequestContent key={permission.id}>
        <PermissionAnnouncement permission={permission} />
        {collapsed ? (
          <ExpandOnKey onKey={() => setCollapsed(false)} />
        ) : (
          <PermissionPrompt
            permission={permission}
            frame={(body) => <DockBody label={t('chat.permissionCard.request')}>{body}</DockBody>}
          />
        )}
      </RequestContent>
    </DockPanel>
  )
}

/** What can't be read is not answered: the keys bring it back. */
function ExpandOnKey({ onKey }: { onKey(): void }) {
  const ref = useRef<HTMLDivElement>(null)
  // `true` lets the key for "always" through as well, even if this request doesn't offer it:
  // whichever reply is pressed is ignored and only expands the panel.
  usePermissionKeys(ref, true, onKey)
  return <div ref={ref} />
}
