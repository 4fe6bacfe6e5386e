import { memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import { DiffLayoutToggle } from '../../kit/diffs/diff-layout'
import { firstChangedLine } from '../../kit/diffs/patch-text'
import { ChangeIcon } from '../../git/changes/change-icon'
import { moveIndexPaths } from '../../git/changes/index-queue'
import { StatusLetter } from '../../git/changes/status-letter'
import { useI18n } from '../../i18n/i18n-provider'
import { captureRuntime } from '../../runtime/runtime-guard'
import { useDeviceInfo } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { isSameContent } from '../../sync/same-content'
import { Icon } from '../../ui/icons/icon'
import { findFirstHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { FileNameAndFolder } from '../../ui/text/file-name-and-folder'
import { useShownPull } from '../comments/changes-of-pull'
import { CommentCount } from '../comments/comment-count'
import { CommentedFile, useCommentedFile } from '../comments/commented-file'
import { useDiffScroller } from '../diff/diff-scroller'
import { estimateHeight, PatchDiff, RepositoryFileDiff } from './file-diff'
import { NestedRepositoryChanges } from './nested-repository-changes'
import { type ComparedPoint, readFileDiff } from './diff-source'
import { isImageFile } from '../../lib/file-kinds'
import { pressBesideText, rememberFocus } from './remember-focus'
import { shownPathOf, type RepositoryScope, type ReviewFile } from './review-files'

/** What the files of a list have in common. */
export type SectionPlace = {
  /** Any folder of the repository. */
  directory: string
  /** The folder whose panel shows it. */
  panelDirectory: string
  /** Null: the last turn, whose files bring their changes, or a comparison. */
  scope: RepositoryScope | null
  compared: ComparedPoint | null
  canChange: boolean
  /** Where the file has no choice of its own. */
  isSplit: boolean
  /** The panel has room for two columns. */
  canSplit: boolean
  isVisible: boolean
}

type FileSectionProps = SectionPlace & {
  file: ReviewFile
  isOpen: boolean
  /** A line of it is to be shown, however long it is. */
  isSought?: boolean
  /** Without it the file stands alone, and stays open. */
  onToggle?: (path: string, isOpen: boolean) => void
}

/** A changed file: its name sticks at the top for as long as its lines are on screen. */
export const FileSection = memo(function FileSection(props: FileSectionProps) {
  const { file, directory, panelDirectory, scope, compared, isOpen, onToggle, isVisible } = props
  const { path, place, isDeleted } = file
  const shown = shownPathOf(file)
  const ownLayout = useUIStore(({ diffFileLayouts }) => diffFileLayouts[place])
  const isSplit = props.canSplit && (ownLayout ? ownLayout === 'side-by-side' : props.isSplit)
  const [section, isNear] = useIsNear(isOpen)
  const [isMade, setMade] = useState(false)
  const [isWanted, setWanted] = useState(false)
  const [menuPlace, setMenuPlace] = useState<HTMLElement | null>(null)
  if (isOpen && isNear && !isMade) setMade(true)
  const headerHeight = useFileHeaderHeight()
  const height = isOpen ? estimateHeight(file) : 0
  // It comes with the lines, and has its place before: the buttons beside it do other things.
  const hasMenu =
    useDeviceInfo().hasCoarsePointer && props.canChange && !file.change?.nested && file.change?.index !== 'U' && !isImageFile(path)
  const title = (
    <>
      {onToggle && <Icon name={isOpen ? 'arrow-down-s' : 'arrow-right-s'} className="shrink-0" />}
      <ChangeIcon path={shown} nested={file.change?.nested} />
      <FileNameAndFolder path={shown} nameClassName={`font-medium ${isDeleted ? 'text-muted-foreground line-through' : ''}`} />
    </>
  )
  const titleClass = 'flex h-full min-w-0 flex-1 items-center gap-1.5 text-start'
  return (
    <section
      ref={section}
      data-row
      data-review-file={path}
      aria-label={shown}
      className="border-b [content-visibility:auto]"
      style={{ containIntrinsicBlockSize: `auto ${headerHeight + height}px` }}
    >
      <h2
        className={`sticky top-0 z-20 flex h-9 pointer-coarse:h-touch items-center gap-1.5 bg-background px-2 text-ui font-normal ${isOpen ? 'border-b border-border/60' : ''}`}
        title={shown}
      >
        {onToggle ? (
          <button
            type="button"
            data-row-main
            aria-expanded={isOpen}
            className={`${titleClass} rounded-md hover:bg-hover`}
            onClick={() => onToggle(path, !isOpen)}
          >
            {title}
          </button>
        ) : (
          <span className={titleClass}>{title}</span>
        )}
        {isOpen && props.canSplit && (
          <DiffLayoutToggle
            mode={isSplit ? 'side-by-side' : 'unified'}
            onModeChange={(mode) => useUIStore.getState().setDiffFileLayout(place, mode === 'unified' ? 'inline' : mode)}
          />
        )}
        <FileTools {...{ file, directory, panelDirectory, scope, compared }} />
        {isOpen && <span ref={setMenuPlace} className={hasMenu ? 'min-w-touch' : 'empty:hidden'} />}
      </h2>
      {isOpen &&
        (isMade ? (
          <CommentedFile file={file} folder={directory} isOnDisk={scope === 'working' || (compared !== null && 'since' in compared)}>
            <SectionBody
              {...props}
              isSplit={isSplit}
              isNear={isNear && isVisible}
              isAsked={isWanted}
              menuPlace={menuPlace}
              onWant={() => setWanted(true)}
            />
          </CommentedFile>
        ) : (
          <div style={{ height }} />
        ))}
    </section>
  )
}, isSameContent)

/** Counts come after the names, and WebKit wouldn't paint them without an animation. No other engine knows the property asked for. */
const drawnLate = 'supports-[-webkit-nbsp-mode:space]:animate-[mv-appear_150ms]'

/** In pixels, with the line below it. */
export const useFileHeaderHeight = () => (useDeviceInfo().hasCoarsePointer ? 45 : 37)

type FileToolsProps = Pick<FileSectionProps, 'file' | 'directory' | 'panelDirectory' | 'scope' | 'compared'>

/** The tools stay as they are when hundreds of files are opened at once. */
const FileTools = memo(function FileTools(props: FileToolsProps) {
  const { t } = useI18n()
  const {
    scope,
    file: { status, lines, isDeleted, change },
  } = props
  // The files of a pull request may be others here, or missing.
  const isOfPull = useShownPull() !== null
  return (
    <>
      {!isOfPull && <CommentCount file={props.file} folder={props.directory} />}
      {lines && lines.insertions + lines.deletions > 0 && (
        <span className={`@max-[20rem]:hidden ${drawnLate}`}>
          <DiffCountsText added={lines.insertions} removed={lines.deletions} />
        </span>
      )}
      <StatusLetter status={status} />
      {scope && change && change.nested !== 'repository' && change.index !== 'U' && (
        <IconButton
          data-move-file
          icon={scope === 'staged' ? 'subtract' : 'add'}
          label={t(scope === 'staged' ? 'diffView.actions.unstageFile' : 'diffView.actions.stageFile')}
          className="size-6 pointer-coarse:size-touch"
          iconClassName="size-3.5"
          onMouseDown={pressBesideText}
          // After the first press of a double click the next file stands there.
          onClick={(event) => !findFirstHalf(event) && moveFile(props, scope, event.currentTarget)}
        />
      )}
      {!isDeleted && !change?.nested && !isOfPull && (
        <IconButton
          icon="file-edit"
          label={t('diffView.actions.openFile')}
          className="size-6 @max-[15rem]:hidden pointer-coarse:size-touch"
          iconClassName="size-3.5"
          onClick={() => void openAtChange(props)}
        />
      )}
    </>
  )
})

function moveFile({ file, directory }: FileToolsProps, scope: RepositoryScope, button: Element): void {
  const goOn = rememberFocus(button, '[data-move-file]')
  moveIndexPaths(directory, [file.path], scope === 'staged' ? 'unstage' : 'stage')
  void goOn()
}

async function openAtChange({ file, directory, panelDirectory, scope, compared }: FileToolsProps): Promise<void> {
  const { path, place, change } = file
  const runtime = captureRuntime()
  const patch =
    file.patch ??
    (await readFileDiff(directory, compared ?? scope ?? 'working', { path, from: change?.from }).then(
      ({ diff }) => diff,
      () => undefined,
    ))
  if (!runtime.isCurrent()) return
  const line = firstChangedLine(patch)
  const { openContextFile, openContextFileAtLine } = useUIStore.getState()
  if (line) openContextFileAtLine(panelDirectory, place, line)
  else openContextFile(panelDirectory, place)
}

type SectionBodyProps = FileSectionProps & { isNear: boolean; isAsked: boolean; menuPlace: HTMLElement | null; onWant: () => void }

function SectionBody({
  isSought,
  isAsked,
  menuPlace,
  onWant,
  file,
  directory,
  scope,
  compared,
  canChange,
  isSplit,
  isNear,
  isVisible,
}: SectionBodyProps) {
  const { drafts, open } = useCommentedFile()!.controller
  // What was written about a long change isn't closed away with it.
  const isWanted = isAsked || isSought || drafts.length + open.length > 0
  if (file.patch !== undefined)
    return <PatchDiff file={file} patch={file.patch} loadWholeFiles={file.loadWholeFiles} {...{ isSplit, isWanted, onWant }} />
  if (file.change?.nested === 'repository')
    return <NestedRepositoryChanges directory={file.place} isSplit={isSplit} isVisible={isVisible && isNear} />
  return (
    <RepositoryFileDiff
      {...{ directory, file, canChange, menuPlace, isSplit, isWanted, onWant }}
      source={compared ?? scope ?? 'working'}
      isSeen={isNear}
    />
  )
}

/** Of hundreds of names beside each other only a few are still near when all files are opened. */
function useIsNear(isOpen: boolean) {
  const { nearWatch } = useDiffScroller()
  const ref = useRef<HTMLElement>(null)
  const [near, setNear] = useState({ isNear: false, isOpen })
  if (near.isOpen !== isOpen) setNear({ isNear: false, isOpen })
  useLayoutEffect(() => nearWatch.watch(ref.current!, (isNear) => setNear((known) => ({ ...known, isNear }))), [nearWatch])
  useEffect(() => nearWatch.lookAgain(ref.current!), [nearWatch, isOpen])
  return [ref, near.isNear && near.isOpen === isOpen] as const
}
