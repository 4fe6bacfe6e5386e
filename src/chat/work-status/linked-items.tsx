/*
 * Collects the items that a session's synthetic messages refer to and draws one row for each URL.
 * The scan runs as a selector over the messages; its result is split, so that issues and pulls of
 * a code host also get a live state, while the others show what was saved with the message. State
 * and saved item then meet in one row, where the state goes first for icon, colour and title.
 */
import { useMemo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { openExtensionItem } from '../../kit/extension-items'
import { openExtensionLink } from '../../kit/extension-links'
import { WorkStatusRow } from '../../kit/panels/panel-parts'
import { openWebLink } from '../../markdown/links/open-web-link'
import type { MessageRecord } from '../../runtime/opencode/records'
import type { WorkStatusScope } from '../../shell/chat/work-status-parts'
import { lookOfState } from '../../source-control/items/item-looks'
import { useItemStates } from '../../source-control/items/item-states'
import type { HostedItem, LinkedItem } from '../../sync/comment-draft-storage'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector } from '../../sync/sync-hooks'
import { Icon, type IconName } from '../../ui/icons/icon'
import { readContextPayload } from '../context/context-payload'

/** What its messages have taken along, each once. */
function findLinkedItems(messages: readonly MessageRecord[]): LinkedItem[] {
  const items = new Map<string, LinkedItem>()
  for (const message of messages) {
    const payload = message.role === 'synthetic' ? readContextPayload({ metadata: message.metadata }) : null
    // A repeated URL overwrites the stored reference but keeps its place, as a Map holds its
    // insertion order: A, B, A gives A, B with the newer data of A.
    if (payload && 'reference' in payload && payload.reference) items.set(payload.reference.url, payload.reference)
  }
  return [...items.values()]
}

const isHosted = (item: LinkedItem): item is HostedItem => item.kind === 'issue' || item.kind === 'pull'

function nameOf(item: LinkedItem): string {
  if (item.kind === 'linear') return item.identifier
  if (item.kind === 'guest') return item.id
  // A GitLab pull reads !12; a GitHub one, or an issue on either, reads #12.
  return `${item.kind === 'pull' && item.context.provider === 'gitlab' ? '!' : '#'}${item.number}`
}

function iconOf(item: LinkedItem): IconName {
  if (item.kind === 'linear') return 'linear'
  return item.kind === 'pull' || (item.kind === 'guest' && item.isPull) ? 'git-pull-request' : 'record-circle'
}

/** The issues and pull requests that the session is about, and how they stand by now. */
export function LinkedItemRows({ sessionId, directory }: WorkStatusScope) {
  const { t } = useI18n()
  const items = useSessionMessagesSelector(sessionId, directory, findLinkedItems, isSameContent)
  const hosted = useMemo(() => items.filter(isHosted), [items])
  // The states are read back by position, so this list must keep the order of `hosted`.
  const states = useItemStates(hosted.map(({ kind, number, context }) => ({ ...context, kind, number })))
  return items.map((item) => {
    // `filter` keeps the same objects, so `indexOf` finds them by identity. With a linear item
    // first and a pull second, the pull has index 0 here, not 1.
    const state = isHosted(item) ? states[hosted.indexOf(item)] : null
    const look = state && lookOfState(state)
    const label = `${nameOf(item)} ${state?.title ?? item.title}`
    return (
      <WorkStatusRow
        key={item.url}
        leading={<Icon name={look?.icon ?? iconOf(item)} className={`size-3.5 shrink-0 ${look?.color ?? 'text-muted-foreground'}`} />}
        label={label}
        tooltip={look ? `${label} · ${t(look.labelKey)}` : label}
        actionLabel={t('chat.workStatus.action.openItem', { name: label })}
        onClick={() => {
          // A guest item belongs to an extension. Its link is opened only when the extension
          // doesn't take the item itself.
          if (item.kind !== 'guest') openWebLink(item.url)
          else if (!openExtensionItem(item, { sessionId, directory })) void openExtensionLink(item.url, item.providerId)
        }}
      />
    )
  })
}
