/*
 * Lists the prompts by group and marks those whose texts the user has changed. It loads the
 * overrides when it appears and writes the choice to the prompts store, from which the prompt page
 * takes it.
 */
import { useEffect } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { ItemList } from '../kit/lists/item-list'
import { StatusDot } from '../kit/lists/status-dot'
import { findMagicPromptPage, type MagicPromptPageDefinition, magicPromptPages, promptGroups } from './prompt-pages'
import { loadMagicPrompts, selectMagicPrompt, useMagicPromptsStore } from './prompts-store'

export function MagicPromptsSidebar({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const selectedId = useMagicPromptsStore((state) => state.selectedPromptId)
  // `void` drops the promise, as an effect may return nothing but a cleanup function.
  useEffect(() => void loadMagicPrompts(), [])
  const listItem = (page: MagicPromptPageDefinition) => {
    return { name: page.id, label: t(page.titleKey), description: page.command, marker: <PageMark page={page} /> }
  }
  return (
    <ItemList
      title={t('settings.magicPrompts.sidebar.title')}
      sections={promptGroups.map((group) => ({
        title: t(`settings.magicPrompts.sidebar.group.${group}`),
        items: magicPromptPages.filter((page) => page.group === group).map(listItem),
      }))}
      // Where a choice leads on, nothing is chosen yet.
      selected={onItemSelect ? null : findMagicPromptPage(selectedId).id}
      onSelect={(id) => {
        // Selected before the caller is told, so whatever it opens finds the new choice in the
        // store.
        selectMagicPrompt(id)
        onItemSelect?.()
      }}
      empty={{ icon: 'ai-generate-2', title: '', description: '' }}
    />
  )
}

function PageMark({ page: { blocks } }: { page: MagicPromptPageDefinition }) {
  const { t } = useI18n()
  // One changed block is enough to mark the page. Overrides that aren't known yet count as
  // unchanged. The selector gives a boolean, so a mark is drawn again just when its own answer
  // changes.
  const isChanged = useMagicPromptsStore(({ overrides }) => overrides !== null && blocks.some((id) => id in overrides))
  return isChanged && <StatusDot tone="neutral" label={t('settings.magicPrompts.sidebar.changed')} />
}
