/*
 * Picks issues and pull requests of a repository's host, either several for a chat message or one
 * for a worktree. ItemPicker leads from the folder to its repository, then to the host, and only a
 * ready host yields the context that browsing, preview and attaching need. Until then the frame
 * shows an obstacle in place of the list. What is picked leaves as links, each an item plus
 * whether its diff goes along, and the two exported pickers decide what becomes of them.
 */
import { useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import { useProjectRepository } from '../../git/state/repository-place'
import type { WorktreeItemPickerProps } from '../../git/worktrees/worktree-items'
import { useI18n } from '../../i18n/i18n-provider'
import type { AttachTarget } from '../../shell/chat/attachables'
import { Checkbox } from '../../ui/checkbox'
import { wishForItem } from '../actions/worktree-wish'
import { giveToDraft } from '../attaching/give-to-draft'
import { linkItems, type Link } from '../attaching/link-items'
import { BrowserHead } from '../browser/browser-head'
import { useBrowser } from '../browser/use-browser'
import { HostObstacle } from '../data/host-obstacle'
import { type HostPlace, placeOfItem, useHostPlace } from '../data/host-place'
import { referenceKey } from '../data/references'
import { itemLabel } from '../items/item-looks'
import { ItemView } from '../items/item-view'
import { closePicker } from './open-picker'
import { PickerFrame } from './picker-frame'

/** Issues and pull requests for the next message. What is picked goes along at once; its text is read when the message goes out. */
export function PickerDialog({ target }: { target: AttachTarget }) {
  const { t } = useI18n()
  return (
    <ItemPicker
      title={t('references.picker.title')}
      directory={target.directory}
      onPick={(context, links) => linkItems(target, context, links)}
      onClose={closePicker}
    />
  )
}

/** The issue or pull request that a worktree is made for. */
export function WorktreeItemPicker({ onPick, ...props }: WorktreeItemPickerProps) {
  const { t } = useI18n()
  // Only the first link counts, and an empty list reports nothing.
  const pick = (context: SourceControlContext, [link]: readonly Link[]) =>
    link &&
    onPick({
      label: `${itemLabel(link.item)} ${link.item.title}`,
      wish: wishForItem(link.item, context),
      // The link keeps its item, its diff choice and the context, so the caller can run this
      // later, after the picker has closed.
      link: () => giveToDraft((draft) => linkItems(draft, context, [link])),
    })
  return <ItemPicker {...props} title={t('references.picker.titleWorktree')} isSingle onPick={pick} />
}

type ItemPickerProps = {
  title: string
  directory: string
  isSingle?: boolean
  onPick(context: SourceControlContext, links: readonly Link[]): void
  onClose(): void
}

function ItemPicker({ title, directory: folder, isSingle, onPick, onClose }: ItemPickerProps) {
  const { t } = useI18n()
  const { repository: directory, hasNone } = useProjectRepository(folder, true)
  // The second argument is false when the folder has no repository. The result is then replaced by
  // `no-repository` on the next line, which gives HostObstacle a definite reason to show.
  const found = useHostPlace(directory, !hasNone)
  const place: HostPlace = hasNone ? { state: 'no-repository' } : found
  // Null in every state but `ready`. The checks on it below decide between obstacle and content,
  // so the preview and `onPick` get a real context.
  const context = place.state === 'ready' ? place.context : null
  const browser = useBrowser(context)
  const { highlighted, kind } = browser
  // Reference keys of the pull requests whose diff was asked for. This is separate from what is
  // picked: a tick survives moving to another item, but counts only if its item is attached. With
  // A ticked and A and B attached, A goes with its diff and B without.
  const [withDiff, setWithDiff] = useState<ReadonlySet<string>>(new Set())
  // Falsy while nothing is highlighted, which also hides the checkbox. As the key of ItemView it
  // gives each item a fresh view.
  const key = highlighted && referenceKey(highlighted)
  return (
    <PickerFrame
      browser={browser}
      describe={browser.describe}
      emptyText={t(
        kind === 'pull' ? 'references.picker.empty.pulls' : 'references.picker.empty.issues',
        context ? { provider: context.provider } : undefined,
      )}
      title={title}
      head={<BrowserHead browser={browser} provider={context?.provider} />}
      obstacle={context ? undefined : <HostObstacle place={place} onLeave={onClose} />}
      preview={
        highlighted &&
        context && (
          <ItemView key={key} item={highlighted} context={placeOfItem(context, highlighted.sourceRepo)} directory={directory} isReadOnly />
        )
      }
      option={
        key &&
        highlighted.kind === 'pull' && (
          <label className="flex items-center gap-2">
            <Checkbox
              checked={withDiff.has(key)}
              onChange={(isOn) => setWithDiff((held) => new Set(isOn ? [...held, key] : [...held].filter((other) => other !== key)))}
            />
            {t('references.picker.preview.includeDiff')}
          </label>
        )
      }
      onAttach={(items) =>
        context &&
        onPick(
          context,
          items.map((item) => ({ item, withDiff: withDiff.has(referenceKey(item)) })),
        )
      }
      onClose={onClose}
      isSingle={isSingle}
    />
  )
}
