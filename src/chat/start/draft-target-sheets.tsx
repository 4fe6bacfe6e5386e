/*
 * Shows the project and branch choices as two full overlays, of which `openPicker` opens one at
 * most. The parent owns that state; this component holds just the search text, which both overlays
 * share. Every entry is built by `row`, so a press runs its action and then closes the overlay
 * through `close`. The actions are those of `./draft-target`, the add-project dialog and the draft
 * places.
 */
import { type ReactNode, useState } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import type { WorktreeOption } from '../../sessions/worktrees/worktree-records'
import { openAddProjectDialog } from '../../shell/add-project-request'
import { useDraftPlaces } from '../../shell/chat/draft-places'
import { Button } from '../../ui/button'
import { fuzzyFilter, matchesFuzzyQuery } from '../../ui/fuzzy'
import { Icon } from '../../ui/icons/icon'
import { Input } from '../../ui/input'
import { menuLabelClasses } from '../../ui/popups/menu-classes'
import { MobileOverlay } from '../../ui/dialogs/mobile-overlay'
import { handleDraftDirectoryChange, handleDraftProjectChange, openInNewWorktree, openNewWorktreeDialog } from './draft-target'
import { useProjectChoices } from './project-choices'
import { ProjectLabel } from './project-label'
import type { DraftTargetView } from './use-draft-target'

/**
 * `openPicker` is null while both overlays are closed. `onClose` must set it back to null, since
 * nothing here closes an overlay by itself.
 */
type DraftTargetSheetsProps = { view: DraftTargetView; openPicker: 'project' | 'branch' | null; onClose(): void }

/** Where a phone chooses project and branch. */
export function DraftTargetSheets({ view, openPicker, onClose }: DraftTargetSheetsProps) {
  const { t } = useI18n()
  const { project, directory, rootOption, worktreeOptions } = view
  const places = useDraftPlaces()
  // One query serves both overlays, which works because they are never open together and `close`
  // empties it.
  const [query, setQuery] = useState('')
  const choices = useProjectChoices(view.projects, query)
  // Clears the search before telling the parent. Without that, text typed to find a project would
  // still filter the branches when their overlay opens next.
  const close = () => {
    setQuery('')
    onClose()
  }
  // `key` is set on the button because rows are also made inside `map`. `isChosen || undefined`
  // drops `aria-current` altogether from rows that aren't chosen.
  const row = (key: string, isChosen: boolean, choose: () => void, content: ReactNode) => (
    <Button
      key={key}
      variant="ghost"
      size="touch"
      aria-current={isChosen || undefined}
      className="w-full justify-start px-2 font-normal text-foreground"
      onClick={() => {
        // The action runs before closing, so it still sees the state in which the row was pressed.
        choose()
        close()
      }}
    >
      {content}
      {isChosen && <Icon name="check" className="ms-auto" />}
    </Button>
  )
  // Serves the root and the worktrees alike. The value is both key and directory, and the check
  // mark needs an exact match with the draft's directory, so a null directory marks no row.
  const branchRow = ({ value, label }: WorktreeOption) => {
    return row(
      value,
      value === directory,
      () => handleDraftDirectoryChange(value),
      <>
        {spaceIdOfDirectory(value) !== null && <Icon name="box-3" />}
        {/* Long names often differ at their ends only. */}
        <bdi className="line-clamp-2 text-start wrap-anywhere whitespace-normal">{label}</bdi>
      </>,
    )
  }
  // A plain function, not a component: defined as a component in here it would be a new type on
  // each render, and the field would lose its focus after every letter.
  const search = (label: string) => (
    <Input aria-label={label} placeholder={label} value={query} className="mb-2" onChange={(event) => setQuery(event.target.value)} />
  )

  // The search narrows projects, root and worktrees. The rows for adding a project, making a
  // worktree and the places ignore it, so they can be reached even when nothing matches. Places
  // need a project, whose id they are given.
  return (
    <>
      <MobileOverlay open={openPicker === 'project'} title={t('chat.chatInput.draftPicker.projectTitle')} onClose={close}>
        {search(t('chat.chatInput.draftPicker.searchProjects'))}
        {choices.map(({ id, project: listed }) => {
          return row(id, id === (project?.id ?? chatsProjectId), () => handleDraftProjectChange(id), <ProjectLabel project={listed} />)
        })}
        {row(
          'add',
          false,
          openAddProjectDialog,
          <>
            <Icon name="folder-add" className="text-muted-foreground" />
            {t('chat.start.addProject')}
          </>,
        )}
      </MobileOverlay>
      <MobileOverlay open={openPicker === 'branch'} title={t('chat.chatInput.branch')} onClose={close}>
        {search(t('chat.chatInput.draftPicker.searchBranches'))}
        {rootOption && matchesFuzzyQuery([rootOption.label], query) && (
          <>
            <h3 className={menuLabelClasses}>{t('chat.chatInput.projectRoot')}</h3>
            {branchRow(rootOption)}
          </>
        )}
        <h3 className={menuLabelClasses}>{t('chat.chatInput.worktrees')}</h3>
        {row(
          'new',
          false,
          openInNewWorktree,
          <>
            <Icon name="add" />
            {t('chat.chatInput.worktreeNew')}
          </>,
        )}
        {row(
          'custom',
          false,
          openNewWorktreeDialog,
          <>
            <Icon name="git-branch" />
            {t('chat.chatInput.worktreeCustom')}
          </>,
        )}
        {fuzzyFilter(worktreeOptions, query, ({ label }) => [label]).map(branchRow)}
        {project &&
          places.map(({ id, icon, labelKey, choose }) =>
            row(
              id,
              false,
              () => choose(project.id),
              <>
                <Icon name={icon} />
                {t(labelKey)}
              </>,
            ),
          )}
      </MobileOverlay>
    </>
  )
}
