/*
 * Lists the snippets of the current settings directory by name, with the draft in a section above
 * them. A name may occur in more than one scope, so each snippet's row carries its own id,
 * selected state and handler, all of which include the scope. Selecting and deleting go through
 * the snippets store, and deleting first passes the item dialog, whose element is rendered beside
 * the list.
 */
import { type Snippet, selectSnippetsForDirectory, useSnippetsStore } from '../../../config/catalogues/snippets-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { deleteItem, itemEditsKey } from '../kit/editing/item-edits'
import { useItemDialog } from '../kit/lists/item-dialogs'
import { ItemList } from '../kit/lists/item-list'
import { type ListedItem, toDraftRow } from '../kit/lists/item-row'
import { useListLoad } from '../kit/lists/use-list-load'
import { SettingsProjectSelector } from '../kit/project-selector'
import { useSettingsDirectory } from '../kit/settings-directory'
import { beginSnippet, snippetEditsOf } from './snippet-actions'

/**
 * Counted after white space has been collapsed.
 */
const longestPreview = 80

export function SnippetsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const directory = useSettingsDirectory()
  const snippets = useSnippetsStore((state) => selectSnippetsForDirectory(state, directory))
  const draft = useSnippetsStore((state) => state.snippetDraft)
  const selected = useSnippetsStore((state) => state.selectedSnippetName)
  const selectedScope = useSnippetsStore((state) => state.selectedSnippetScope)
  const { ask, dialog } = useItemDialog()
  const loading = useListLoad(useSnippetsStore.getState().loadSnippets, directory)

  // The scope is left out when the list's own handler calls this with a name alone. The store is
  // changed before `onItemSelect`, so the place it leads to finds the selection.
  const select = (name: string, scope?: Snippet['scope']) => {
    useSnippetsStore.getState().setSelectedSnippet(name, scope)
    onItemSelect?.()
  }
  const remove = ({ name, scope, filePath }: Snippet) =>
    ask({
      kind: 'remove',
      title: t('settings.snippets.sidebar.dialog.deleteTitle', { name }),
      description: t('settings.item.file'),
      path: filePath,
      action: t('settings.common.actions.delete'),
      // The key is built from directory, scope and name, just as on the snippet's page, so that it
      // stands for the changes made there.
      run: () =>
        deleteItem(itemEditsKey(snippetEditsOf(directory, scope, name)), () =>
          useSnippetsStore.getState().deleteSnippet(name, { scope, directory }),
        ),
    })
  // Without a description, the row shows the start of the content. It is cut to 160 characters
  // first, so that a long text isn't searched as a whole, then collapsed and cut to 80. The
  // preview can be shorter: 100 line breaks before a long word leave 60 characters of it.
  const toRow = (snippet: Snippet): ListedItem => {
    const { name, scope, description, content } = snippet
    return {
      name,
      id: `${scope} ${name}`,
      label: `#${name}`,
      description:
        description?.trim() ||
        content
          .slice(0, 2 * longestPreview)
          .replaceAll(/\s+/g, ' ')
          .trim()
          .slice(0, longestPreview),
      isOfProject: scope === 'project',
      // Where a choice leads on, nothing is chosen yet.
      isSelected: !onItemSelect && name === selected && scope === selectedScope,
      // Passes the scope along, without which two snippets of the same name couldn't be told
      // apart.
      onSelect: () => select(name, scope),
      actions: [{ label: t('settings.common.actions.delete'), icon: 'delete-bin', isDestructive: true, onSelect: () => remove(snippet) }],
    }
  }
  return (
    <>
      <ItemList
        title={t('settings.snippets.sidebar.title')}
        add={{
          label: t('settings.snippets.sidebar.actions.create'),
          onAdd() {
            // Begins the draft, or returns to the one already begun, before leading on to its
            // page.
            beginSnippet(directory)
            onItemSelect?.()
          },
        }}
        header={<SettingsProjectSelector />}
        sections={[
          { id: 'draft', items: draft ? [toDraftRow(draft, t('settings.snippets.page.title.new'))] : [] },
          { id: 'all', items: snippets.toSorted((one, other) => one.name.localeCompare(other.name)).map(toRow) },
        ]}
        selected={onItemSelect ? null : selected}
        onSelect={(name) => select(name)}
        empty={
          onItemSelect && {
            icon: 'file-text',
            title: t('settings.snippets.sidebar.empty.title'),
            description: t('settings.snippets.sidebar.empty.description'),
          }
        }
        {...loading}
      />
      {dialog}
    </>
  )
}
