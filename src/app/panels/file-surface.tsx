/*
 * Shows the editor, the file tree, or both side by side, depending on the open files and two
 * settings in the UI store. The settings are wishes: the editor needs an open file, the tree needs
 * a registered view, and if neither can be shown a notice takes their place. An editor that is
 * switched off while files are open stays mounted, hidden and told that it is not visible.
 */
import { useMemo } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { isFileTab } from '../../shell/context-panel/context-panel-tabs'
import { useContextSurfaceViews, type ContextSurface, type SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../shell/ui-store'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { LateView } from '../../ui/late-view'
import { EditorTreeColumn } from './editor-tree-column'

/** The files of a folder: an editor for those that are open, and the tree beside it. Each can stand alone. */
export function FileSurface({ editor, place }: { editor: ContextSurface; place: SurfacePlace }) {
  const { directory, tab, visible } = place
  const tree = useContextSurfaceViews((state) => state.fileTree)
  const side = useUIStore((state) => state.fileTreeSide)
  const isTreeChosen = useUIStore((state) => state.contextEditorTreeVisible) && tree !== null
  const isEditorChosen = useUIStore((state) => state.contextEditorVisible)
  const hasFile = useUIStore((state) => state.contextPanelByDirectory[contextPanelDirectoryKey(directory)]?.tabs.some(isFileTab) ?? false)
  // With a file open and no tree to show, the editor appears even if it is switched off; otherwise
  // the surface would be blank.
  const isEditorShown = hasFile && (isEditorChosen || !isTreeChosen)
  const isEditorVisible = visible && isEditorShown
  // Keeps the same object until one of its three values changes, so that other renders do not hand
  // the editor new props.
  const editorPlace = useMemo(() => ({ directory, tab, visible: isEditorVisible }), [directory, tab, isEditorVisible])

  // The side is changed by reversing the row, not the elements, so editor and tree are not mounted
  // anew. With no file and the tree chosen, the editor's half is left out and the tree fills the
  // surface.
  return (
    <div className={mergeClassNames('flex min-h-0 grow', side === 'left' && 'flex-row-reverse')}>
      {(hasFile || !isTreeChosen) && (
        <div className={mergeClassNames('flex min-w-0 flex-1 flex-col', hasFile && !isEditorShown && 'hidden')}>
          {hasFile ? <LateView load={editor.load} props={editorPlace} /> : <NoFile />}
        </div>
      )}
      {tree && <EditorTreeColumn tree={tree} visible={isTreeChosen} active={visible} fill={!isEditorShown} side={side} />}
    </div>
  )
}

function NoFile() {
  const { t } = useI18n()
  return (
    <div className="m-auto flex flex-col items-center gap-1 p-6 text-center">
      <Icon name="file-code" className="size-5 text-muted-foreground" />
      <h2 className="font-medium">{t('contextPanel.editorEmpty.title')}</h2>
      <p className="text-muted-foreground">{t('contextPanel.editorEmpty.description')}</p>
    </div>
  )
}
