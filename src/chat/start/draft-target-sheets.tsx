import { type ReactNode, useState } from 'react'
import { startQuickWorktree } from '../../git/quick-worktree'
import { useI18n } from '../../i18n/i18n-provider'
import { chatsProjectId } from '../../sessions/chat-directories'
import type { WorktreeOption } from '../../sessions/worktree-records'
import { Button } from '../../ui/button'
import { fuzzyFilter, matchesFuzzyQuery } from '../../ui/fuzzy'
import { Icon } from '../../ui/icon'
import { Input } from '../../ui/input'
import { menuLabelClasses } from '../../ui/menu-classes'
import { MobileOverlay } from '../../ui/mobile-overlay'
import { handleDraftDirectoryChange, handleDraftProjectChange } from './draft-target'
import { ChosenProjectLabel, ProjectLabel, useProjectChoices } from './project-label'
import type { DraftTargetView } from './use-draft-target'

const triggerLook = 'mv-touch-target min-w-0 shrink px-2 font-normal'

/** For a phone: two buttons, each with its sheet. */
export function CompactDraftTargetBar({ view }: { view: DraftTargetView }) {
  const { t } = useI18n()
  const { project, directory, branchLabel, rootOption, worktreeOptions, isLocked } = view
  const [openPicker, setOpenPicker] = useState<'project' | 'branch' | null>(null)
  const [query, setQuery] = useState('')
  const choices = useProjectChoices(view.projects, query)
  const open = (picker: 'project' | 'branch') => {
    setQuery('')
    setOpenPicker(picker)
  }
  const close = () => setOpenPicker(null)
  const row = (key: string, isChosen: boolean, choose: () => void, content: ReactNode) => (
    <Button
      key={key}
      variant="ghost"
      size="touch"
      aria-current={isChosen || undefined}
      className="w-full justify-start px-2 font-normal text-foreground"
      onClick={() => {
        choose()
        close()
      }}
    >
      {content}
      {isChosen && <Icon name="check" className="ms-auto" />}
    </Button>
  )
  const branchRow = ({ value, label }: WorktreeOption) => {
    return row(value, value === directory, () => handleDraftDirectoryChange(value), <bdi className="truncate">{label}</bdi>)
  }
  const search = (label: string) => (
    <Input aria-label={label} placeholder={label} value={query} className="mb-2" onChange={(event) => setQuery(event.target.value)} />
  )

  return (
    <>
      <Button variant="ghost" disabled={isLocked} className={triggerLook} onClick={() => open('project')}>
        <ChosenProjectLabel project={project} />
        <Icon name="arrow-down-s" />
      </Button>
      {branchLabel !== null && (
        <Button variant="ghost" disabled={isLocked} className={triggerLook} onClick={() => open('branch')}>
          <Icon name="git-branch" />
          <bdi className="truncate">{branchLabel}</bdi>
          <Icon name="arrow-down-s" />
        </Button>
      )}
      <MobileOverlay open={openPicker === 'project'} title={t('chat.chatInput.draftPicker.projectTitle')} onClose={close}>
        {search(t('chat.chatInput.draftPicker.searchProjects'))}
        {choices.map(({ id, project: listed }) => {
          return row(id, id === (project?.id ?? chatsProjectId), () => handleDraftProjectChange(id), <ProjectLabel project={listed} />)
        })}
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
        {row('new', false, () => void startQuickWorktree(), <><Icon name="add" />{t('chat.chatInput.worktreeNew')}</>)}
        {fuzzyFilter(worktreeOptions, query, ({ label }) => [label]).map(branchRow)}
      </MobileOverlay>
    </>
  )
}
