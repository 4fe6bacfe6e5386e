import { useMemo, useRef, useState, type ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { useReviewChoicesStore } from '../../kit/diffs/review-choices-store'
import { isImageFile } from '../../lib/file-kinds'
import { useDeviceInfo } from '../../runtime/platform'
import { useUIStore } from '../../shell/ui-store'
import { Button } from '../../ui/button'
import { TryAgainButton } from '../../ui/load-failure'
import { Spinner } from '../../ui/spinner'
import { useDiffComments } from '../comments/diff-comments'
import { DiffFileViewer } from '../diff/diff-file-viewer'
import { hideWhitespaceChanges } from '../diff/hide-whitespace'
import {
  addWholeFiles,
  countChangedLines,
  isBinaryPatch,
  parsePatchFileDiff,
  reachesEndOfFile,
  readPatchHead,
  type WholeFiles,
} from '../diff/patch-file-diff'
import { leftOutMark } from '../../lib/patched-files'
import { holdsSelection } from '../diff/text-selection'
import { readWholeFiles } from '../diff/whole-files'
import { type DiffSource, readFileDiff } from './diff-source'
import { HunkActionBar } from './hunk-action-bar'
import { HunkMenu } from './hunk-menu'
import { PictureDiff, unreadPictureHeight } from './picture-diff'
import type { FileChange } from './review-files'
import { describeSubmodule, isSubmodulePatch } from './submodule-notes'
import { useFilePatch } from './use-file-patch'
import { useHunkActions } from './use-hunk-actions'

/** More than these are only drawn when somebody asks for them. */
const mostChangedLines = 500
const mostLetters = 200_000

type FileDiffProps = {
  file: FileChange
  isSplit: boolean
  /** The reader has asked for it, however long it is. */
  isWanted?: boolean
  /** For who remembers that longer than the diff is open. */
  onWant?: () => void
}

type RepositoryFileDiffProps = FileDiffProps & {
  directory: string
  source: DiffSource
  /** False far from the screen: what is there stays, and is not read again. */
  isSeen: boolean
  canChange: boolean
  /** Where fingers find what can be done with the file's parts. */
  menuPlace?: HTMLElement | null
}

/** A file's change as git tells it. It follows whoever writes in the file. */
export function RepositoryFileDiff({
  directory,
  file,
  source,
  isSeen,
  canChange,
  menuPlace = null,
  isSplit,
  isWanted: isSought = false,
  onWant,
}: RepositoryFileDiffProps) {
  const { t } = useI18n()
  const frame = useRef<HTMLDivElement>(null)
  const { path, change, lines } = file
  const count = lines ? lines.insertions + lines.deletions : 0
  const [isAsked, setAsked] = useState(false)
  const isWanted = isAsked || isSought
  const want = () => {
    setAsked(true)
    onWant?.()
  }
  // Once it was read it stays open, however much is written meanwhile.
  const [wasRead, setRead] = useState(false)
  const isOpen = isWanted || wasRead || count <= mostChangedLines
  const isHeld = () => holdsSelection(frame.current)
  const isUnfolded = useRef(false)
  const readWhole = async (shown: string) => {
    isUnfolded.current = true
    return readWholeFiles(await readFileDiff(directory, source, { path, from: change?.from, contextLines: 1_000_000 }), shown)
  }
  const {
    answer,
    reload,
    change: makeChange,
  } = useFilePatch({ directory, path, from: change?.from, source, lines }, isSeen && isOpen, isHeld, ({ diff }) =>
    isUnfolded.current ? readWhole(diff) : null,
  )
  const { diff: patch, failure, whole, isCut = false, reachesEnd = false } = answer ?? {}
  const { busyAt, act } = useHunkActions({ directory, file, patch: patch ?? '', makeChange, frame })
  const isPicture = isImageFile(path)
  // A file that became a link, or the other way round, has two halves, and neither can go alone.
  const hasTwoHalves = patch?.includes('\ndiff --git ') === true
  const canAct = canChange && !isCut && !change?.nested && change?.index !== 'U' && !hasTwoHalves
  const { hasCoarsePointer } = useDeviceInfo()
  const actions = { isStaged: source === 'staged', onAction: (...press: Parameters<typeof act>) => void act(...press) }
  if (answer && !wasRead) setRead(true)
  if (!isOpen) return <LargeDiff count={count} onShow={want} />
  return (
    <div ref={frame}>
      {failure && (
        <Note isAlert action={<TryAgainButton size="xs" onClick={reload} />}>
          {t('diffView.state.failedToLoadDiff')} {failure}
        </Note>
      )}
      {isPicture && patch !== undefined && <PictureDiff {...{ directory, file, source, isSplit }} version={patch} />}
      {patch === undefined
        ? !failure && <Loading file={file} />
        : !(isPicture && isBinaryPatch(readPatchHead(patch))) && (
            <PatchDiff
              file={file}
              patch={patch}
              isCut={isCut}
              isSplit={isSplit}
              isWanted={isWanted}
              onWant={onWant}
              reachesEnd={reachesEnd}
              wholeFiles={whole}
              loadWholeFiles={isCut ? undefined : () => readWhole(patch)}
              renderHunkActions={
                canAct && !hasCoarsePointer ? (index) => <HunkActionBar index={index} busy={busyAt(index)} {...actions} /> : undefined
              }
              hunkMenu={canAct && hasCoarsePointer && <HunkMenu patch={patch} place={menuPlace} busyAt={busyAt} {...actions} />}
            />
          )}
      {isCut && <Note>{t('diffView.state.cut')}</Note>}
    </div>
  )
}

type PatchDiffProps = FileDiffProps & {
  patch: string
  /** Lines that look alike may differ further on. */
  isCut?: boolean
  /** Left out: as far as the patch itself tells. */
  reachesEnd?: boolean
  /** Known already, because somebody reads unchanged lines. */
  wholeFiles?: WholeFiles
  loadWholeFiles?: () => Promise<WholeFiles>
  renderHunkActions?: (index: number) => ReactNode
  /** The actions of a hunk for fingers. */
  hunkMenu?: ReactNode
}

/** A patch, with what it says beside its lines. */
export function PatchDiff({
  file,
  patch,
  isCut = false,
  isSplit,
  isWanted = false,
  onWant,
  reachesEnd,
  wholeFiles,
  loadWholeFiles,
  renderHunkActions,
  hunkMenu,
}: PatchDiffProps) {
  const { t } = useI18n()
  const hidesWhitespace = useUIStore((state) => state.diffHideWhitespace) && !isCut
  const wrapsLines = useReviewChoicesStore((state) => state.wrapsLongLines)
  const isLong = patch.length > mostLetters
  // To look for lines that resemble each other takes too long there.
  const pairsLines = !hidesWhitespace && !isLong
  const whole = useMemo(() => parsePatchFileDiff(file.path, patch, { pairsLines }), [file.path, patch, pairsLines])
  const diff = useMemo(() => {
    const shown = whole && hidesWhitespace ? hideWhitespaceChanges(whole) : whole
    if (shown && wholeFiles) addWholeFiles(shown, wholeFiles)
    return shown
  }, [whole, hidesWhitespace, wholeFiles])
  const comments = useDiffComments(diff)
  const [isShown, setShown] = useState(false)
  const counts = whole && countChangedLines(whole)
  const count = counts ? counts.added + counts.removed : 0
  const isLarge = !isShown && !isWanted && (count > mostChangedLines || isLong)
  // A file that grows while it is read stays open.
  if (whole && !isLarge && !isShown) setShown(true)
  const show = () => {
    setShown(true)
    onWant?.()
  }
  if (isLarge) return <LargeDiff count={count} onShow={show} />

  if (file.change?.nested === 'submodule' || isSubmodulePatch(readPatchHead(patch), patch)) {
    return describeSubmodule(patch, file.change).map(({ key, parameters }) => <Note key={key}>{t(key, parameters)}</Note>)
  }

  const left = diff && countChangedLines(diff)
  const hidden = counts && left ? Math.max(counts.added - left.added, counts.removed - left.removed) : 0
  const notes = describeHead(patch, file)
  return (
    <>
      {notes.map(({ key, parameters }) => (
        <Note key={key} isWarning={key === 'diffView.note.hiddenCharacters'}>
          {t(key, parameters)}
        </Note>
      ))}
      {hidden > 0 && (
        <Note action={<ShowWhitespaceButton />}>
          {diff?.hunks.length === 0
            ? t('diffView.state.whitespaceOnly')
            : t(byCount(hidden, 'diffView.state.whitespaceHiddenLine', 'diffView.state.whitespaceHidden'), { count: hidden })}
        </Note>
      )}
      {comments?.above}
      {whole && diff === whole && hunkMenu}
      {diff && diff.hunks.length > 0 && (
        <DiffFileViewer
          fileDiff={diff}
          isSplit={isSplit}
          wrapsLines={wrapsLines}
          reachesEnd={reachesEnd ?? (whole !== null && reachesEndOfFile(whole))}
          loadWholeFiles={loadWholeFiles}
          renderHunkActions={diff === whole ? renderHunkActions : undefined}
          comments={comments}
        />
      )}
      {!diff && notes.length === 0 && patch !== '' && (
        <Note>
          {t(
            patch.includes(leftOutMark)
              ? 'diffView.state.leftOut'
              : file.status.letter === 'A'
                ? 'diffView.state.emptyFile'
                : 'diffView.state.noLines',
          )}
        </Note>
      )}
    </>
  )
}

type HeadNote = {
  key:
    | 'diffView.binary.unavailable'
    | 'diffView.note.renamed'
    | 'diffView.note.executable'
    | 'diffView.note.notExecutable'
    | 'diffView.note.conflict'
    | 'diffView.note.link'
    | 'diffView.note.hiddenCharacters'
  parameters?: Record<string, string>
}

/**
 * What makes code or a name look like another: signs that change the order of letters, ends of lines that are shown as none, so that
 * code seems to belong to a comment, names that nobody sees, and rows of signs that only choose the look of a letter.
 */
const deceivingSigns =
  /[\u202a-\u202e\u2066-\u2069\u2028\u2029\u115f\u1160\u3164\uffa0]|\r(?=[^\r\n])|[\ufe00-\ufe0f\u{e0100}-\u{e01ef}]{2}/u

/** What the reader must know of a file above its lines. */
function describeHead(patch: string, { path, change }: FileChange): HeadNote[] {
  const head = readPatchHead(patch)
  const notes: HeadNote[] = []
  if (
    deceivingSigns.test(path) ||
    (deceivingSigns.test(patch) && patch.split('\n').some((line) => line.startsWith('+') && deceivingSigns.test(line)))
  ) {
    notes.push({ key: 'diffView.note.hiddenCharacters' })
  }
  if (change?.index === 'U') notes.push({ key: 'diffView.note.conflict' })
  if (/^rename from /m.test(head) && change?.from) notes.push({ key: 'diffView.note.renamed', parameters: { path: change.from } })
  if (/^(?:new (?:file )?mode|index \S+) 120000$/m.test(patch)) notes.push({ key: 'diffView.note.link' })
  if (/^new mode 100755$/m.test(head)) notes.push({ key: 'diffView.note.executable' })
  if (/^new mode 100644$/m.test(head)) notes.push({ key: 'diffView.note.notExecutable' })
  if (isBinaryPatch(head)) notes.push({ key: 'diffView.binary.unavailable' })
  return notes
}

function ShowWhitespaceButton() {
  const { t } = useI18n()
  const show = () => useUIStore.getState().setDiffHideWhitespace(false)
  return (
    <Button variant="link" size="xs" onClick={show}>
      {t('diffView.actions.showWhitespace')}
    </Button>
  )
}

function LargeDiff({ count, onShow }: { count: number; onShow: () => void }) {
  const { t } = useI18n()
  return (
    <Note
      action={
        <Button variant="outline" size="xs" onClick={onShow}>
          {t('diffView.actions.renderAnyway')}
        </Button>
      }
    >
      {count > mostChangedLines ? t('diffView.state.largeDiff', { count }) : t('diffView.state.longLines')}
    </Note>
  )
}

/** In pixels, before the diff is there. */
export function estimateHeight({ path, lines, status, isDeleted }: FileChange): number {
  if (isImageFile(path)) return unreadPictureHeight
  const count = lines ? lines.insertions + lines.deletions : 1
  if (count > mostChangedLines) return 36
  // Most changes are one part of a file, with three lines and a fold on either side.
  const around = status.letter === 'A' || isDeleted ? 0 : 2 * (3 * 20 + 24)
  return count * 20 + around
}

/** As high as the diff will be, so that little moves when it comes. Only one that takes long has a wheel: many at once would flicker. */
function Loading({ file }: { file: FileChange }) {
  const { t } = useI18n()
  return (
    <div data-diff-loading role="status" aria-label={t('diffView.state.loadingDiff')} style={{ height: estimateHeight(file) }}>
      <div className="mv-after-a-while grid h-full max-h-12 place-items-center text-muted-foreground" style={{ animationDelay: '1s' }}>
        <Spinner />
      </div>
    </div>
  )
}

type NoteProps = { isAlert?: boolean; isWarning?: boolean; action?: ReactNode; children: ReactNode }

function Note({ isAlert = false, isWarning = false, action, children }: NoteProps) {
  return (
    <p
      role={isAlert ? 'alert' : undefined}
      className={`flex flex-wrap items-center gap-x-2 border-b border-border/60 px-3 py-1.5 text-meta last:border-b-0 ${isWarning ? 'text-warning' : 'text-muted-foreground'}`}
    >
      <span className="min-w-0 wrap-anywhere">{children}</span>
      {action}
    </p>
  )
}
