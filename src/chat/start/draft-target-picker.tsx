/*
 * Renders the controls that choose where a new draft will work: a project popover, a branch select
 * and, while the draft is at the project's root, a button for a new worktree. They show one
 * `DraftTargetView` and send choices to the handlers in `./draft-target`, so the selection itself
 * is not kept here. Local state covers whether a popup is open and whether the chat input should
 * get the focus once it closes. Both pickers share that focus rule through `useFocusReturn`.
 */
import { type ReactNode, useRef, useState } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { useI18n } from '../../i18n/i18n-provider'
import { chatsProjectId } from '../../sessions/directories/chat-directories'
import { focusChatInput } from '../../sessions/chat-scope'
import { openAddProjectDialog } from '../../shell/add-project-request'
import { useDraftPlaces } from '../../shell/chat/draft-places'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { Button } from '../../ui/button'
import { isFingerAtWork } from '../../ui/finger-at-work'
import { Icon } from '../../ui/icons/icon'
import { useKeysAhead } from '../../ui/keys-ahead'
import { lateModule, useLateModule } from '../../ui/late-module'
import { lateView } from '../../ui/late-view'
import { Popover, PopoverContent, PopoverTrigger } from '../../ui/popups/popover'
import { Select, SelectContent, SelectGroup, SelectItem, SelectLabel, SelectSeparator, SelectTrigger } from '../../ui/popups/select'
import { useShortcutSuspension } from '../../ui/shortcut-suspension'
import { Spinner } from '../../ui/spinner'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { handleDraftDirectoryChange, handleDraftProjectChange, openInNewWorktree, openNewWorktreeDialog } from './draft-target'
import { ChosenProjectLabel } from './project-label'
import type { DraftTargetView } from './use-draft-target'

/**
 * Made once at module level, so each render hands `useLateModule` the same handle. The import is
 * separate from this module, which is why `ProjectPicker` must cope with a list that is still
 * null.
 */
const lateProjectList = lateModule(() => import('./project-list'))
const ChangesHint = lateView(() => import('./changes-hint').then((module) => module.ChangesHint))

/** For a pointer and a keyboard. */
export function DraftTargetPicker({ view }: { view: DraftTargetView }) {
  const { t } = useI18n()
  // The null check matters: without a root option the directory may be null too, and that must not
  // count as being at the root.
  const isAtRoot = view.rootOption !== null && view.directory === view.rootOption.value
  return (
    <>
      <ProjectPicker view={view} />
      {view.branchLabel !== null && <BranchPicker view={view} />}
      {isAtRoot && !view.isLocked && (
        // Where room is scarce, the names need it more: the list of branches has this, too.
        <WithChangesHint isForWorktree disabled={!view.hasUncommittedChanges}>
          <Button variant="ghost" size="sm" className="px-2 font-normal @max-[28rem]/target:hidden" onClick={startWorktree}>
            <Icon name="add" className="size-3.5" />
            {t('chat.chatInput.worktreeNew')}
          </Button>
        </WithChangesHint>
      )}
    </>
  )
}

type WithChangesHintProps = { isForWorktree?: boolean; disabled: boolean; children: ReactNode }

/**
 * Wraps a trigger in a tooltip about uncommitted changes. Callers pass `disabled` instead of
 * leaving the wrapper out, so the button below keeps its place in the tree, and with it its state,
 * when changes appear or go.
 */
function WithChangesHint({ isForWorktree = false, disabled, children }: WithChangesHintProps) {
  return (
    <Tooltip disabled={disabled}>
      <TooltipTrigger asChild>{children}</TooltipTrigger>
      <TooltipContent side="top" sideOffset={4} className="whitespace-pre-line">
        <ChangesHint isForWorktree={isForWorktree} />
      </TooltipContent>
    </Tooltip>
  )
}

/**
 * Starts the worktree without waiting for it, then puts the cursor back in the chat input. With a
 * finger at work the focus stays where it is.
 */
function startWorktree(): void {
  openInNewWorktree()
  if (!isFingerAtWork()) focusChatInput()
}

/** For `finalFocus`: whoever chose, or left by the keyboard, goes on writing. */
function useFocusReturn() {
  // A ref rather than state: `want` is called just before the popup closes, and `finalFocus` must
  // read that newest value later without another render.
  const isWanted = useRef(false)
  return {
    // Records the wish at closing time. Work by finger cancels it, even after a choice.
    want: (wanted: boolean) => void (isWanted.current = wanted && !isFingerAtWork()),
    finalFocus() {
      // A choice may have opened a dialog, which has taken the focus by now.
      if (document.activeElement?.closest('[data-slot="dialog-content"]')) return false
      // Answers false when the input was focused here, so the popup has nothing left to do, and
      // true when the popup may place the focus itself, as after a press outside.
      if (isWanted.current) focusChatInput()
      return !isWanted.current
    },
  }
}

/**
 * Opening has two stages: `isOpen` turns true at once, but the popover shows only when the list
 * module is there as well. From the button or the shortcut, all opening and closing goes through
 * `change`, which settles the focus wish before the state.
 */
function ProjectPicker({ view: { projects, project, isLocked } }: { view: DraftTargetView }) {
  const { t } = useI18n()
  const [isOpen, setOpen] = useState(false)
  const list = useLateModule(lateProjectList, isOpen)
  // Covers the gap between asking for the list and having it, when keys are already pressed but no
  // search field exists to take them.
  useKeysAhead(isOpen && list === null)
  // A draft without a project is the chats entry, so the list has a selected id in either case.
  const selectedId = project?.id ?? chatsProjectId
  const focusReturn = useFocusReturn()
  // `returnsFocus` is false unless a caller asks, so a wish left from an earlier closing can't
  // leak into the next one.
  const change = (open: boolean, returnsFocus = false) => {
    focusReturn.want(returnsFocus)
    setOpen(open)
  }
  // Order counts: the target changes first, then the popover is told to close with focus wanted,
  // and the input is focused at once instead of waiting for `finalFocus`.
  const choose = (projectId: string) => {
    handleDraftProjectChange(projectId)
    change(false, true)
    // The list goes a moment later, and the next letters with it.
    if (!isFingerAtWork()) focusChatInput()
  }
  // Closes without asking for the focus, because the dialog opened next needs it.
  const add = () => {
    change(false)
    openAddProjectDialog()
  }
  useShortcutSuspension(isOpen)
  // The disabled button stops presses only; the shortcut doesn't pass through it and needs its own
  // check of the lock.
  useShortcutActions({ open_draft_project_picker: () => !isLocked && change(true) })
  const title = t('chat.chatInput.draftPicker.projectTitle')
  return (
    <Popover open={isOpen && list !== null} onOpenChange={(open, { reason }) => change(open, reason === 'escape-key')}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" disabled={isLocked} className="max-w-1/2 min-w-0 shrink px-2 font-normal">
          <ChosenProjectLabel project={project} />
          <Icon name="arrow-down-s" className="size-3.5" />
        </Button>
      </PopoverTrigger>
      <PopoverContent aria-label={title} side="bottom" className="w-72 p-0" finalFocus={focusReturn.finalFocus}>
        {list && <list.ProjectList projects={projects} selectedId={selectedId} onChoose={choose} onAdd={add} />}
      </PopoverContent>
    </Popover>
  )
}

/** No folder has such a name. */
const newWorktree = ':new'
/**
 * Shares the colon prefix with `newWorktree` and the places, which keeps these entries apart from
 * directories in the one value space of the select.
 */
const customWorktree = ':custom'

/**
 * Turns a select value into an action. Places are tried first, so one whose id was `new` would
 * give `:new` and take the press from the worktree entry. What matches no special entry is treated
 * as a directory.
 */
function chooseDirectory(value: string, projectId: string | undefined): void {
  const place = useDraftPlaces.getState().find(({ id }) => `:${id}` === value)
  if (place && projectId) place.choose(projectId)
  else if (value === newWorktree) openInNewWorktree()
  else if (value === customWorktree) openNewWorktreeDialog()
  else handleDraftDirectoryChange(value)
}

/**
 * The select's value comes from `view.directory`, not from the last press. Pressing `:new`
 * therefore starts an action but doesn't become the selection; the label moves only when the
 * draft's own directory does.
 */
function BranchPicker({ view }: { view: DraftTargetView }) {
  const { t } = useI18n()
  const { project, directory, branchLabel, rootOption, worktreeOptions, hasUncommittedChanges, isLocked, isIsolated } = view
  const places = useDraftPlaces()
  const [isOpen, setOpen] = useState(false)
  const focusReturn = useFocusReturn()
  // Checks the lock itself, as the shortcut sets the state directly and bypasses the disabled
  // select.
  useShortcutActions({ open_draft_worktree_picker: () => !isLocked && setOpen(true) })
  return (
    <Select
      value={directory ?? ''}
      open={isOpen}
      disabled={isLocked}
      disableGlobalShortcuts
      onOpenChange={(open, { reason }) => {
        // Both a choice and Escape lead back to writing. An item may also open the worktree
        // dialog; `finalFocus` notices that one and leaves the focus with it.
        focusReturn.want(reason === 'escape-key' || reason === 'item-press')
        setOpen(open)
      }}
      onValueChange={(value, { reason }) => reason === 'item-press' && chooseDirectory(value, project?.id)}
    >
      <WithChangesHint disabled={!hasUncommittedChanges || isOpen}>
        <SelectTrigger asChild aria-label={t('chat.chatInput.branch')}>
          {/* A long one gives way, and leaves the project its name, but never as a whole. */}
          <Button variant="ghost" size="sm" className="min-w-24 shrink-[9999] px-2 font-normal disabled:opacity-100">
            {isLocked ? (
              <Spinner className="size-3.5" />
            ) : hasUncommittedChanges ? (
              // Git tells of them late: in a place of its own it would push the next button aside.
              <span role="img" aria-label={t('chat.draftDirtyNotice.indicatorAria')}>
                <Icon name="alert" className="size-3.5 text-warning" />
              </span>
            ) : (
              <Icon name={isIsolated ? 'box-3' : 'git-branch'} className="size-3.5" />
            )}
            <bdi className="truncate">{branchLabel}</bdi>
            <Icon name="arrow-down-s" className="size-3.5" />
          </Button>
        </SelectTrigger>
      </WithChangesHint>
      <SelectContent constrainToMain className="max-w-80 min-w-56" finalFocus={focusReturn.finalFocus}>
        {rootOption && (
          <SelectGroup>
            <SelectLabel>{t('chat.chatInput.projectRoot')}</SelectLabel>
            <SelectItem value={rootOption.value}>
              <bdi className="truncate">{rootOption.label}</bdi>
            </SelectItem>
            <SelectSeparator />
          </SelectGroup>
        )}
        <SelectGroup>
          <SelectLabel>{t('chat.chatInput.worktrees')}</SelectLabel>
          <SelectItem value={newWorktree}>
            <Icon name="add" className="size-3.5" />
            {t('chat.chatInput.worktreeNew')}
          </SelectItem>
          <SelectItem value={customWorktree}>
            <Icon name="git-branch" className="size-3.5" />
            {t('chat.chatInput.worktreeCustom')}
          </SelectItem>
          {worktreeOptions.map(({ value, label }) => (
            <SelectItem key={value} value={value}>
              {spaceIdOfDirectory(value) !== null && <Icon name="box-3" className="size-3.5" />}
              <bdi className="truncate">{label}</bdi>
            </SelectItem>
          ))}
          {places.length > 0 && <SelectSeparator />}
          {places.map(({ id, icon, labelKey }) => (
            <SelectItem key={id} value={`:${id}`}>
              <Icon name={icon} className="size-3.5" />
              {t(labelKey)}
            </SelectItem>
          ))}
        </SelectGroup>
      </SelectContent>
    </Select>
  )
}
