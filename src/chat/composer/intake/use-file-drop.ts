import { type DragEvent, useEffect, useRef, useState } from 'react'
import { translateNow } from '../../../i18n/translate-now'
import { relativePath } from '../../../lib/paths'
import { chatsProjectId } from '../../../sessions/directories/chat-directories'
import { toast } from '../../../ui/toast'
import { draggedPathType, readDraggedFile } from '../../../kit/files/dragged-file'
import type { Composer } from '../composer-types'
import { confirmMention } from '../content/composer-texts'
import { attachGivenFiles, insertFitted } from './attach-pasted'

const isForComposer = ({ dataTransfer: { types } }: DragEvent) => types.includes('Files') || types.includes(draggedPathType)

/** `handlers` go to the element that takes files. */
export function useFileDrop({ editor: editorRef, target }: Composer) {
  const [isDragOver, setDragOver] = useState(false)
  /** Every element inside reports its own entering and leaving. */
  const depth = useRef(0)
  const changeDepth = (next: number) => {
    depth.current = Math.max(0, next)
    setDragOver(next > 0)
  }
  // Firefox reports no leaving when a drag is cancelled. While one lasts the mouse doesn't move.
  useEffect(() => {
    if (!isDragOver) return undefined
    const listeners = new AbortController()
    const end = () => {
      depth.current = 0
      setDragOver(false)
    }
    for (const type of ['dragend', 'mousemove']) window.addEventListener(type, end, { capture: true, signal: listeners.signal })
    return () => listeners.abort()
  }, [isDragOver])

  const handlers = {
    onDragEnter: (event: DragEvent) => isForComposer(event) && changeDepth(depth.current + 1),
    onDragLeave: (event: DragEvent) => isForComposer(event) && changeDepth(depth.current - 1),
    onDragOver(event: DragEvent) {
      if (!isForComposer(event)) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'copy'
    },
    onDropCapture(event: DragEvent) {
      changeDepth(0)
      const editor = editorRef.current
      if (!isForComposer(event) || !editor) return
      event.preventDefault()
      event.stopPropagation()
      editor.focus()
      const dragged = readDraggedFile(event.dataTransfer)
      if (!dragged) return void attachGivenFiles(target.identity, editor, [...event.dataTransfer.files])
      // Another server may have a file of that name, too.
      if (dragged.runtimeKey !== target.runtimeKey) return void toast.info(translateNow('chat.chatInput.toast.fileElsewhere'))
      // The tree may show another folder than the one that this message is for.
      const path = relativePath(dragged.path, target.identity.directory === chatsProjectId ? '' : target.mentionDirectory)
      if (path === '.') return
      confirmMention(target.identity, path)
      insertFitted(editor, `@${path}`)
    },
  }
  return { isDragOver, handlers }
}
