/*
 * Draws one commit of the history: a line that is mostly one large button, and below it, while the
 * row is open, the details, actions and changed files. The row keeps no state of its own about
 * being open. Whether it is open and whether Tab reaches it come in as props, and a click only
 * hands the hash back through onToggle. Times, badges and the graph cell are all derived from the
 * same laid-out commit. Container widths, not the window's, decide which columns and badges are
 * visible.
 */
import { memo } from 'react'
import type { HistoryRef } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { copyText } from '../../ui/copy-text'
import { Icon } from '../../ui/icons/icon'
import { CommitActions } from './commit-actions'
import { CommitFiles } from './commit-files'
import { CommitGraphCell, CommitGraphLines, graphWidth } from './commit-graph-cell'
import type { LanedCommit } from './commit-lanes'
import { formatCommitTime, formatFullTime } from './commit-time'

type CommitRowProps = {
  directory: string
  /**
   * memo compares it by identity. A further page is appended behind the same row objects, so rows
   * that are already drawn aren't drawn again for it.
   */
  row: LanedCommit
  index: number
  /**
   * In pixels, as React takes a bare number in a style. It holds for the closed line alone; the
   * opened part below takes the height of its content.
   */
  height: number
  /**
   * Also decides about the actions: without the graph an opened row has only its details and
   * files.
   */
  hasGraph: boolean
  isExpanded: boolean
  /** To the minute. */
  now: number
  /**
   * False gives the row's button and the copy button beside it a tabIndex of -1: Tab passes them
   * by, but a click or a call of focus still reaches them.
   */
  isInTabOrder: boolean
  /**
   * Has to stay the same function between two drawings of the list. A new one each time would make
   * memo see changed props and draw every row again.
   */
  onToggle: (hash: string) => void
}

/** Scrolling draws the list again with each frame, but not the rows that stay. */
export const CommitRow = memo(function CommitRow(props: CommitRowProps) {
  const { directory, row, index, height, hasGraph, isExpanded, isInTabOrder, now, onToggle } = props
  const { hash, subject, author, time, refs } = row.commit
  // Read from the store here, so that another preference redraws the row although its props are
  // the same. Only the full time in the opened part depends on it.
  const clock = useUIStore((state) => state.timeFormatPreference)
  // The dates are in its language.
  useI18n()
  const meta = 'shrink-0 text-meta whitespace-nowrap text-muted-foreground'
  return (
    <>
      <div className={mergeClassNames('group flex rounded-md hover:bg-hover', isExpanded && 'bg-hover')} style={{ height }}>
        <button
          type="button"
          data-row-main
          data-commit={index}
          tabIndex={isInTabOrder ? 0 : -1}
          aria-expanded={isExpanded}
          className="flex min-w-0 flex-1 items-center gap-2 rounded-md ps-1 pe-2 text-start"
          onClick={() => onToggle(hash)}
        >
          {hasGraph && <CommitGraphCell row={row} height={height} />}
          {refs.length > 0 && <Refs refs={refs} />}
          <span className="flex min-w-0 flex-1">
            <span dir="auto" className="truncate" title={subject}>
              {subject}
            </span>
          </span>
          <bdi className={`${meta} hidden w-40 truncate @2xl:block`}>{author}</bdi>
          <span className={`${meta} @2xl:w-21`}>{formatCommitTime(time, now)}</span>
          <span className={`${meta} hidden font-mono @2xl:block`}>{hash.slice(0, 8)}</span>
        </button>
        <CopyHash
          hash={hash}
          isInTabOrder={isInTabOrder}
          className="hidden opacity-0 group-hover:opacity-100 focus-visible:opacity-100 @2xl:block"
        />
      </div>
      {isExpanded && (
        <div className="flex">
          {hasGraph && (
            <div className="relative ms-1 shrink-0" style={{ width: graphWidth(row) }}>
              <CommitGraphLines row={row} />
            </div>
          )}
          <div className="min-w-0 flex-1 ps-2 pe-2 pb-3">
            <p className="flex flex-wrap items-center gap-x-2 py-1 text-meta text-muted-foreground">
              <bdi>{author}</bdi>
              <time dateTime={new Date(time).toISOString()}>{formatFullTime(time, clock)}</time>
              <span className="flex font-mono">
                {hash.slice(0, 8)}
                <CopyHash hash={hash} />
              </span>
            </p>
            {hasGraph && <CommitActions directory={directory} commit={row.commit} />}
            <CommitFiles directory={directory} hash={hash} />
          </div>
        </div>
      )}
    </>
  )
})

/**
 * Copies the full hash, though only its first eight characters are shown. It stands beside the
 * row's button and not inside it, because HTML allows no button within another.
 */
function CopyHash({ hash, isInTabOrder = true, className }: { hash: string; isInTabOrder?: boolean; className?: string }) {
  const { t } = useI18n()
  const label = t('gitView.history.copySha')
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      tabIndex={isInTabOrder ? 0 : -1}
      className={mergeClassNames('mv-touch-target rounded-md px-1.5 text-muted-foreground hover:text-foreground', className)}
      onClick={() => void copyText(hash)}
    >
      <Icon name="file-copy" />
    </button>
  )
}

/**
 * Being a Record over the kinds, it makes the type check fail when a new kind has no classes here.
 */
const refColors: Record<HistoryRef['kind'], string> = {
  head: 'border-transparent bg-primary text-primary-foreground',
  branch: 'border-border-strong',
  remote: 'border-border text-muted-foreground',
  tag: 'border-warning-border text-warning',
}
/**
 * How many badges a wide row shows. A narrow one shows only the first.
 */
const mostRefs = 3
/**
 * Which kinds come first, and so which ones stay visible. A kind left out here would get -1 from
 * indexOf and move to the front.
 */
const refOrder: HistoryRef['kind'][] = ['head', 'branch', 'tag', 'remote']

/**
 * Both counters are in the markup and the container's width picks one. With 5 refs a narrow row
 * shows one badge and "+4", a wide one three badges and "+2". With 3 refs the wide row hides the
 * counter, which would say "+0". The counter's title names all refs, also the visible ones. Keys
 * join kind and name, since a branch and a tag may share a name.
 */
function Refs({ refs: all }: { refs: readonly HistoryRef[] }) {
  // toSorted makes a copy, so the commit's own list keeps its order. The sort is stable: refs of
  // the same kind stay in the order they came in.
  const refs = all.toSorted((one, other) => refOrder.indexOf(one.kind) - refOrder.indexOf(other.kind))
  const badge = 'max-w-32 truncate rounded-sm border px-1 text-meta leading-4'
  return (
    <span className="flex max-w-1/2 shrink-0 gap-1">
      {refs.slice(0, mostRefs).map(({ name, kind }, position) => (
        <bdi key={`${kind} ${name}`} title={name} className={mergeClassNames(badge, refColors[kind], position > 0 && 'hidden @4xl:block')}>
          {name}
        </bdi>
      ))}
      {refs.length > 1 && (
        <span
          className={mergeClassNames(badge, 'shrink-0', refs.length <= mostRefs && '@4xl:hidden')}
          title={refs.map(({ name }) => name).join('\n')}
        >
          <span dir="ltr" className="@4xl:hidden">
            +{refs.length - 1}
          </span>
          <span dir="ltr" className="hidden @4xl:inline">
            +{refs.length - mostRefs}
          </span>
        </span>
      )}
    </span>
  )
}
