/*
 * Shows the changes of a repository that lies inside another one, as a list whose rows open to the
 * diff of a file. The status read for the folder is turned into one sorted list of files, staged
 * and unstaged together, and each row picks the side its diff is read from. A row that is itself a
 * nested repository renders the same component again for its own folder, so any depth works.
 * Nothing can be staged or reverted from here, but the folder can be opened as a project of its
 * own.
 */
import { useMemo, useState } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { ChangeIcon } from '../../git/changes/change-icon'
import { isStaged } from '../../git/changes/changes-rows'
import { fetchStatus } from '../../git/state/git-state'
import { useRepository } from '../../git/view/use-repository'
import { useI18n } from '../../i18n/i18n-provider'
import { toggleSetMember } from '../../lib/collections'
import { compareNames } from '../../lib/compare-names'
import { openNewSessionDraft } from '../../sessions/drafts/session-draft'
import { addProject } from '../../sessions/projects/open-projects'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { FailureLine } from '../../ui/load-failure'
import { Spinner } from '../../ui/spinner'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { toast } from '../../ui/toast'
import { CommentedFile } from '../comments/commented-file'
import { RepositoryFileDiff } from './file-diff'
import { listRepositoryFiles, type ReviewFile } from './review-files'
import { StatusLetter } from '../../git/changes/status-letter'

type NestedRepositoryChangesProps = { directory: string; isSplit: boolean; isVisible: boolean }

/** A folder that has a history of its own, which the one around it can't show. Here its changes are only read. */
export function NestedRepositoryChanges({ directory, isSplit, isVisible }: NestedRepositoryChangesProps) {
  const { t } = useI18n()
  const { status, statusError, changedLines } = useRepository(directory, isVisible)
  // Holds paths, not files, so a row stays open when a new status replaces the list. A path that
  // leaves the list is kept, and its row is open again should it come back.
  const [open, setOpen] = useState<ReadonlySet<string>>(new Set())
  // Undefined or null until a status is there, while an empty array means it was read and has no
  // changes. The messages below depend on that difference. Once files are known, a later error
  // doesn't take the list away.
  const files = useMemo(() => status && listBothSides(directory, status, changedLines), [directory, status, changedLines])
  const openAsProject = async () => {
    // A project that couldn't be added comes back as a falsy value, and only then is the toast
    // shown. The draft takes its folder from the project returned, not from the directory asked
    // for.
    const project = await addProject(directory)
    if (project) openNewSessionDraft({ selectedProjectId: project.id, directoryOverride: project.path })
    else toast.error(t('diffView.nestedRepository.openFailed'))
  }
  return (
    <div className="flex flex-col gap-1 p-3">
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <p className="min-w-48 flex-1 text-muted-foreground">
          <strong className="font-medium text-foreground">{t('diffView.unavailable.nestedRepositoryTitle')}</strong>{' '}
          {t('diffView.nestedRepository.description')}
        </p>
        {/* A folder in an isolated space goes with it. */}
        {!spaceIdOfDirectory(directory) && (
          <Button variant="outline" size="sm" onClick={() => void openAsProject()}>
            {t('diffView.nestedRepository.openAsProject')}
          </Button>
        )}
      </div>
      {!files && !statusError && (
        <p role="status" className="flex items-center gap-2 text-muted-foreground">
          <Spinner /> {t('diffView.nestedRepository.loading')}
        </p>
      )}
      {!files && statusError && (
        <FailureLine onTryAgain={() => fetchStatus(directory)}>
          {t('diffView.nestedRepository.loadFailed')} {statusError}
        </FailureLine>
      )}
      {files?.length === 0 && <p className="text-muted-foreground">{t('diffView.nestedRepository.noChanges')}</p>}
      {files?.map((file) => {
        // At most one of the two bodies below is rendered. A nested repository gets its own place
        // as the directory and reads its own status; any other file is read from this directory.
        // Closed rows mount neither, so their diffs aren't asked for.
        const isOpen = open.has(file.path)
        return (
          <div key={file.path}>
            <button
              type="button"
              aria-expanded={isOpen}
              className="flex h-7 w-full items-center gap-1.5 rounded-md px-1 text-start hover:bg-hover"
              onClick={() => setOpen((paths) => toggleSetMember(paths, file.path))}
            >
              <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0" />
              <StatusLetter status={file.status} />
              <ChangeIcon path={file.path} nested={file.change?.nested} />
              <span className="flex min-w-0 flex-1" title={file.path}>
                <FileNameAndFolder path={file.path} />
              </span>
              {file.lines && <DiffCountsText added={file.lines.insertions} removed={file.lines.deletions} />}
            </button>
            {isOpen && file.change?.nested === 'repository' && (
              <NestedRepositoryChanges directory={file.place} isSplit={isSplit} isVisible={isVisible} />
            )}
            {isOpen && file.change?.nested !== 'repository' && (
              <CommentedFile file={file} folder={directory} isOnDisk={!isOnlyStaged(file)}>
                <RepositoryFileDiff
                  directory={directory}
                  file={file}
                  source={isOnlyStaged(file) ? 'staged' : 'working'}
                  isSeen={isVisible}
                  canChange={false}
                  isSplit={isSplit}
                />
              </CommentedFile>
            )}
          </div>
        )
      })}
    </div>
  )
}

/**
 * Taken from the parameters of listRepositoryFiles, so that they follow its signature.
 */
type Status = Parameters<typeof listRepositoryFiles>[0]
type Lines = Parameters<typeof listRepositoryFiles>[1]

/** Each file once, with what isn't staged yet where there is both. */
function listBothSides(directory: string, status: Status, lines: Lines): ReviewFile[] {
  // The folder is its own root here, whatever repository lies around it.
  const repository = { directory, root: directory, pathInRoot: '' }
  const working = listRepositoryFiles(status, lines, 'working', repository)
  // A file with staged and unstaged changes is left out on this side, as the working list brings
  // it. Without the filter it would come twice, and both rows would share one React key and one
  // open state, since both use the path.
  const staged = listRepositoryFiles(status, lines, 'staged', repository).filter(isOnlyStaged)
  // The spread makes a new array, so sorting in place leaves the two lists as they were.
  return [...working, ...staged].sort((one, other) => compareNames(one.path, other.path))
}

/**
 * True when the index has a change and the working tree has none beyond it, which git writes as a
 * space. It decides both which files the staged list adds and which side a row's diff is read
 * from, so the two must keep using the same test. A file without change data counts as not staged.
 */
function isOnlyStaged({ change }: ReviewFile): boolean {
  return change !== undefined && isStaged(change) && change.working_dir === ' '
}
