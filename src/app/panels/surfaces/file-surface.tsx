import { useCallback, useEffectEvent, useLayoutEffect, useMemo, useState } from 'react'
import { createPortal, flushSync } from 'react-dom'
import { useI18n } from '../../../i18n/i18n-provider'
import { askForFileFocus } from '../../../kit/files/open-file-to-use'
import { askForFocus } from '../../../shell/awaited-focus'
import { isMessageGoingOn } from '../../../shell/composer-fields'
import { contextPanelDirectoryKey } from '../../../shell/context-panel/context-panel'
import { isFileTab } from '../../../shell/context-panel/context-panel-tabs'
import {
  useContextSurfaceViews,
  useSurfaceFrame,
  type ContextSurface,
  type SurfacePlace,
} from '../../../shell/context-panel/context-surface-views'
import { zoneOfSurface } from '../../../shell/context-panel/context-surfaces'
import { useUIStore } from '../../../shell/ui-store'
import { mergeClassNames } from '../../../ui/class-names'
import { isFingerAtWork, isPointerAtWork } from '../../../ui/finger-at-work'
import { IconButton } from '../../../ui/icon-button'
import { keepWriter } from '../../../ui/keep-focus'
import { LateView } from '../../../ui/late-view'
import { Placeholder } from '../../../ui/placeholder'
import { focusZone } from '../zones/focus-zone'
import { EditorTreeColumn } from './editor-tree-column'

/** In pixels. Where there is less, the tree and the editor take turns. */
const leastForBoth = 520

/** The files of a folder: an editor for those that are open, and the tree beside it. Each can stand alone. */
export function FileSurface({ editor, place }: { editor: ContextSurface; place: SurfacePlace }) {
  const { t } = useI18n()
  const { directory, tab, visible } = place
  const { headerSlot } = useSurfaceFrame()
  const tree = useContextSurfaceViews((state) => state.fileTree)
  const side = useUIStore((state) => state.fileTreeSide)
  const isTreeChosen = useUIStore((state) => state.contextEditorTreeVisible)
  const isEditorChosen = useUIStore((state) => state.contextEditorVisible)
  const hasFile = useUIStore((state) => state.contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs.some(isFileTab) ?? false)
  const [isNarrow, measure] = useIsNarrow(leastForBoth)
  const isEditorShown = hasFile && (isEditorChosen || !isNarrow || !tree)
  const isTreeShown = tree !== null && (isNarrow && hasFile ? !isEditorShown : isTreeChosen)
  const isEditorVisible = visible && isEditorShown
  const editorPlace = useMemo(() => ({ directory, tab, visible: isEditorVisible }), [directory, tab, isEditorVisible])

  const toggleTree = () => {
    const { setContextEditorTreeVisible, setContextEditorVisible } = useUIStore.getState()
    if (isNarrow) setContextEditorVisible(isTreeShown)
    else setContextEditorTreeVisible(!isTreeShown)
  }
  const treeButton = (
    <IconButton
      icon="node-tree"
      label={t(isTreeShown ? 'contextPanel.fileTree.hide' : 'contextPanel.fileTree.show')}
      onMouseDown={keepWriter}
      onClick={toggleTree}
    />
  )
  return (
    <div ref={measure} className={mergeClassNames('flex min-h-0 grow', side === 'left' && 'flex-row-reverse')}>
      {/* Comes first: once the others have measured themselves, what is hidden has lost the focus. */}
      <FocusHandover path={tab.targetPath} {...{ isNarrow, isEditorShown }} />
      {tree && hasFile && headerSlot && createPortal(treeButton, headerSlot)}
      {(hasFile || !isTreeShown) && (
        <div className={mergeClassNames('flex min-w-0 flex-1 flex-col', hasFile && !isEditorShown && 'hidden')}>
          {hasFile ? <LateView load={editor.load} props={editorPlace} /> : <NoFile />}
        </div>
      )}
      {tree && <EditorTreeColumn tree={tree} visible={isTreeShown} active={visible} fill={isNarrow || !isEditorShown} side={side} />}
    </div>
  )
}

type FocusHandoverProps = { path: string | null; isNarrow: boolean; isEditorShown: boolean }

/** Whoever works in the tree or the editor goes on in the other when that takes its place: their next words would go to the agent. */
function FocusHandover({ path, isNarrow, isEditorShown }: FocusHandoverProps) {
  const { headerSlot } = useSurfaceFrame()
  const handOver = useEffectEvent(() => {
    const isInside = headerSlot?.closest('[data-context-zone]')?.contains(document.activeElement)
    if (!isNarrow || !path || !isInside || isFingerAtWork() || isMessageGoingOn()) return
    if (!isEditorShown) askForFocus('file-search')
    // A click on a row is for a look: the search looks through the file, and the next words are for the agent.
    else if (isPointerAtWork() && document.activeElement?.closest('[role="tree"]'))
      focusZone(zoneOfSurface(useUIStore.getState().contextSurfaceZones, 'file'))
    // Whoever has chosen a line arrives there.
    else if (!useUIStore.getState().pendingFileNavigation) askForFileFocus(path)
  })
  useLayoutEffect(() => handOver(), [isEditorShown])
  return null
}

function useIsNarrow(least: number): [isNarrow: boolean, measure: (element: HTMLElement | null) => (() => void) | undefined] {
  const [isNarrow, setNarrow] = useState(false)
  const measure = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return undefined
      const measure = () => element.clientWidth > 0 && setNarrow(element.clientWidth < least)
      // Before the first picture, where both would stand beside each other.
      const observer = new ResizeObserver(() => flushSync(measure))
      observer.observe(element)
      return () => observer.disconnect()
    },
    [least],
  )
  return [isNarrow, measure]
}

function NoFile() {
  const { t } = useI18n()
  return (
    <Placeholder icon="file-code" title={t('contextPanel.editorEmpty.title')}>
      {t('contextPanel.editorEmpty.description')}
    </Placeholder>
  )
}
