import { useEffect, useRef, useState, type DragEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { draggedPathType, noteDraggedFile } from '../../kit/files/dragged-file'
import { parentDirectory } from '../../lib/paths'
import { randomId } from '../../lib/random-id'
import { toast } from '../../ui/toast'
import { findMoveTarget, moveNode } from './file-operations'
import type { TreeScope } from './folder-listings'
import type { TreeActions } from './tree-actions'
import { findNode, type TreeNode, type TreeRow } from './tree-rows'
import type { useFileTreeUpload } from './use-file-tree-upload'

type TreeDragOptions = {
  scope: TreeScope
  rows: readonly TreeRow[]
  actions: TreeActions
  upload: ReturnType<typeof useFileTreeUpload>
}

/** A press that slips by so many pixels is still a press. */
const slip = 8

/** Rows are dragged into other folders and into the composer, files from outside into folders. The whole tree takes drops. */
export function useTreeDrag({ scope, rows, actions, upload }: TreeDragOptions) {
  const { t } = useI18n()
  const dragged = useRef<{ node: TreeNode; type: string; x: number; y: number; isFar: boolean } | null>(null)
  /** The end of a drag is told to its row, which may have been scrolled away by then. So each drag also brings a type of its own. */
  const findOwn = ({ dataTransfer }: DragEvent) => {
    return dragged.current && dataTransfer.types.includes(dragged.current.type) ? dragged.current : null
  }
  useEffect(() => {
    // The place where a drag ends is wrong in some browsers, and others tell of no move in the element that it enters last.
    const follow = ({ clientX, clientY }: globalThis.DragEvent) => {
      if (dragged.current) dragged.current.isFar ||= Math.hypot(clientX - dragged.current.x, clientY - dragged.current.y) > slip
    }
    const types = ['dragenter', 'dragover'] as const
    for (const type of types) window.addEventListener(type, follow, { capture: true })
    return () => types.forEach((type) => window.removeEventListener(type, follow, { capture: true }))
  }, [])
  /** What the pointer is above. Not every browser tells where it goes when it leaves something. */
  const entered = useRef<EventTarget | null>(null)
  const [shown, setShown] = useState<{ source: string | null; target: string | null }>({ source: null, target: null })
  const show = (source: string | null, target: string | null) => {
    setShown((before) => (before.source === source && before.target === target ? before : { source, target }))
  }

  const folderAt = ({ target }: DragEvent): string => {
    const node = findNode(rows, target)
    if (!node) return scope.root
    return node.type === 'directory' ? node.path : (parentDirectory(node.path) ?? scope.root)
  }
  const findTarget = (event: DragEvent): string | null => {
    const folder = folderAt(event)
    const own = findOwn(event)
    if (own) return actions.files?.rename ? findMoveTarget(own.node, folder) : null
    return event.dataTransfer.types.includes('Files') && upload.canUpload ? folder : null
  }

  const followDrag = (event: DragEvent) => {
    const own = findOwn(event)
    if (!own && !event.dataTransfer.types.includes('Files')) return
    // Also where nothing can be dropped: the browser would open the file in place of the application.
    event.preventDefault()
    const target = findTarget(event)
    event.dataTransfer.dropEffect = target === null ? 'none' : own ? 'move' : 'copy'
    show(own?.node.path ?? null, target)
  }

  const handlers = {
    onDragStart(event: DragEvent) {
      const node = findNode(rows, event.target)
      if (!node) return
      const type = `${draggedPathType}-${randomId()}`
      dragged.current = { node, type, x: event.clientX, y: event.clientY, isFar: false }
      event.dataTransfer.setData(type, node.name)
      noteDraggedFile(event.dataTransfer, node.path)
      event.dataTransfer.effectAllowed = 'copyMove'
      show(node.path, null)
    },
    onDragEnter(event: DragEvent) {
      entered.current = event.nativeEvent.target
      followDrag(event)
    },
    onDragOver: followDrag,
    onDragLeave(event: DragEvent) {
      // What comes next in the tree is entered before this is left.
      if (event.nativeEvent.target === entered.current) show(findOwn(event)?.node.path ?? null, null)
    },
    onDrop(event: DragEvent) {
      const node = findOwn(event)?.node
      if (!node && !event.dataTransfer.types.includes('Files')) return
      event.preventDefault()
      const target = findTarget(event)
      show(null, null)
      if (target === null || !actions.files) return
      if (node) return void moveNode(actions.files, scope, node, target)
      const { items, files } = event.dataTransfer
      const isFolder = [...items].filter(({ kind }) => kind === 'file').map((item) => item.webkitGetAsEntry()?.isDirectory ?? false)
      if (isFolder.includes(true)) toast.warning(t('sidebarFilesTree.toast.noFolders'))
      void upload.uploadFiles(
        target,
        [...files].filter((_file, index) => !isFolder[index]),
      )
    },
    onDragEnd() {
      const { node, isFar } = dragged.current ?? {}
      dragged.current = null
      show(null, null)
      if (!node || isFar) return
      if (node.type === 'directory') actions.toggle(node.path)
      else actions.select(node)
    },
  }
  return { ...shown, handlers }
}
