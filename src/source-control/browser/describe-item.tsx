/*
 * Turns an issue or pull request into the icon, colour, texts and facts of one list row. The looks
 * come from lookOfItem, helped by the separately supplied state where there is one for a pull
 * request.
 */
import type { ItemState, RepositoryReference } from '../../contract/trackers'
import { formatList } from '../../i18n/format-list'
import type { Translate } from '../../i18n/translate'
import { Icon } from '../../ui/icons/icon'
import { itemLabel, lookOfItem } from '../items/item-looks'
import { Avatar, ItemTime, LabelChips } from '../items/item-parts'
import type { RowContent } from './item-list'

/** An issue or pull request as lists show it. `state`: how it stands, which lists of hosts don't tell. */
export function describeItem(item: RepositoryReference, t: Translate, state: ItemState | null): RowContent {
  // An issue's state counts as none here, since checks and mergeability are read from a pull
  // request's only.
  const pull = state?.kind === 'pull' ? state : null
  const { icon, color, labelKey } = lookOfItem(item, pull ?? undefined)
  // Says whether the state is also written out beside the icon. An open pull request with failed
  // checks gives true; the same one closed, or without a known state, gives false.
  const isInTheWay = item.state === 'open' && (pull?.mergeableState === 'dirty' || pull?.checks?.state === 'failure')
  const { title, assignees, author, updatedAt, commentCount, labels, sourceRepo } = item
  // Five assignees give three avatars, while the tooltip names all five.
  const facts = (
    <>
      <bdi>{itemLabel(item)}</bdi>
      {isInTheWay && <span className={color}>{t(labelKey)}</span>}
      {sourceRepo.source === 'upstream' && (
        <span className="min-w-0 truncate">
          {sourceRepo.owner}/{sourceRepo.repo}
        </span>
      )}
      {author && <bdi className="max-w-28 shrink-0 truncate">{author.login}</bdi>}
      <ItemTime time={updatedAt} />
      {commentCount > 0 && (
        <span className="inline-flex items-center gap-1">
          <Icon name="chat-1" className="size-3" />
          {commentCount}
        </span>
      )}
      {assignees.length > 0 && (
        <span
          title={t('common.labelled', {
            label: t('references.picker.preview.assignees'),
            value: formatList(assignees.map(({ login }) => login)),
          })}
          className="inline-flex gap-0.5"
        >
          {assignees.slice(0, 3).map((person) => (
            <Avatar key={person.login} person={person} />
          ))}
        </span>
      )}
      <LabelChips labels={labels} max={2} />
    </>
  )
  return { icon, color, state: t(labelKey), title, facts }
}
