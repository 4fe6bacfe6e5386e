import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { focusChatInput } from '../../sessions/chat-scope'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { openCommentsKey } from '../../sessions/drafts/open-comments-store'
import { contextPanelDirectoryKey, getZoneState } from '../../shell/context-panel/context-panel'
import { zoneOfSurface } from '../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { useCommentTarget } from './inline-comment-controller'

/** Where the panel covers the chat, nothing else shows that comments wait for the next message. `directory`: whose panel it is. */
export function WaitingComments({ directory }: { directory: string }) {
  const { t } = useI18n()
  const key = openCommentsKey(useCommentTarget())
  const count = useContextDraftsStore(
    ({ drafts }) => drafts[key]?.filter(({ source, text }) => ['diff', 'file'].includes(source) && text.trim()).length ?? 0,
  )
  const isMobile = useUIStore((state) => state.isMobile)
  const zone = useUIStore(({ contextSurfaceZones }) => zoneOfSurface(contextSurfaceZones, 'diff'))
  const isExpanded = useUIStore(({ contextPanelByDirectory }) => {
    const panel = contextPanelByDirectory[contextPanelDirectoryKey(directory)]
    return panel !== undefined && getZoneState(panel, zone).expanded
  })
  if (count === 0 || !(isMobile || isExpanded)) return null
  const goToMessage = () => {
    const { closeContextZone, toggleContextPanelExpanded } = useUIStore.getState()
    if (isMobile) closeContextZone(directory, zone)
    else toggleContextPanelExpanded(directory, zone)
    requestAnimationFrame(focusChatInput)
  }
  return (
    <div
      role="status"
      className="mv-touch-buttons flex shrink-0 items-center gap-2 border-t py-1 ps-3 pe-1.5 text-meta text-muted-foreground"
    >
      <span className="min-w-0 grow">{t(byCount(count, 'inlineComment.waiting.one', 'inlineComment.waiting.many'), { count })}</span>
      <Button data-write-message size="xs" onClick={goToMessage}>
        {t('inlineComment.waiting.write')}
      </Button>
    </div>
  )
}
