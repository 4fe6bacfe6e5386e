import type { RepositoryReference } from '../../contract/trackers'
import type { Translate } from '../../i18n/translate'
import { Icon } from '../../ui/icons/icon'
import { itemLabel, lookOfItem } from '../items/item-looks'
import { ItemTime, LabelChips } from '../items/item-parts'
import type { RowContent } from './item-list'

/** An issue or pull request as lists show it. */
export function describeItem(item: RepositoryReference, t: Translate): RowContent {
  const { icon, color, labelKey } = lookOfItem(item)
  const { title, author, updatedAt, commentCount, labels, sourceRepo } = item
  const facts = (
    <>
      <span>{itemLabel(item)}</span>
      {sourceRepo.source === 'upstream' && <span>{sourceRepo.owner}/{sourceRepo.repo}</span>}
      {author && <bdi>{author.login}</bdi>}
      <ItemTime time={updatedAt} />
      {commentCount > 0 && <span className="inline-flex items-center gap-1"><Icon name="chat-1" className="size-3" />{commentCount}</span>}
      <LabelChips labels={labels} max={2} />
    </>
  )
  return { icon, color, state: t(labelKey), title, facts }
}
