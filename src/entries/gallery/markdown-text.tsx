/*
 * Renders whatever is typed into a textarea, either as an answer or as a file, with buttons for
 * the states an answer passes through. Text and switches are plain state of one component, so each
 * keystroke renders the result anew. Files opened from the text go to a replaced editor, which
 * reports the path back into that same state, and a line beside the buttons shows it.
 */
import { useEffect, useMemo, useState } from 'react'
import { MarkdownRenderer, SimpleMarkdownRenderer } from '../../markdown/markdown-renderer'
import { createWebRuntimeApis, RuntimeApisContext, type RuntimeApis, setActiveRuntimeApis } from '../../runtime/apis'
import type { TextPart } from '../../runtime/opencode/records'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { Button } from '../../ui/button'
import { Textarea } from '../../ui/textarea'
import type { GalleryPage } from './gallery-page'

// Type or paste any text and see at once how it looks, in an answer and as a file.

export const page: GalleryPage = { title: 'Markdown as you type', sections: [{ title: 'Your text', render: YourText }] }

function YourText() {
  const [text, setText] = useState('Type **markdown** here.')
  // Has an effect on the answer view alone; the file view is not told of it.
  const [isStreaming, setStreaming] = useState(false)
  const [isFile, setFile] = useState(false)
  // Hiding unmounts the renderer instead of covering it, so showing it again mounts a new one, and
  // what must survive has to be kept outside it.
  const [isShown, setShown] = useState(true)
  const [opened, setOpened] = useState('')
  // Creating the apis also makes them the active ones, so this must not happen on each keystroke.
  // It runs while rendering, before the renderers below are drawn, and `setOpened` stays the same
  // function, so the empty list is enough.
  const apis = useMemo(() => createEditorApis(setOpened), [])
  // The ids stay fixed while the text changes, so to the renderer this is one part being edited,
  // not a new one for each keystroke.
  const part = { id: 'prt_1', type: 'text', messageID: 'msg_1', sessionID: 'ses_1', text, time: { start: 1, end: 2 } } as TextPart
  // Paths in the text are read from here.
  useEffect(() => useDirectoryStore.setState({ currentDirectory: '/project' }), [])
  return (
    <RuntimeApisContext value={apis}>
      <Textarea aria-label="Markdown" value={text} onChange={(event) => setText(event.target.value)} />
      <div className="flex items-center gap-1">
        <Button variant="chip" size="xs" aria-pressed={isStreaming} onClick={() => setStreaming(!isStreaming)}>
          Still being written
        </Button>
        <Button variant="chip" size="xs" aria-pressed={isFile} onClick={() => setFile(!isFile)}>
          As a file, with its HTML
        </Button>
        <Button variant="chip" size="xs" aria-pressed={!isShown} onClick={() => setShown(!isShown)}>
          Scrolled away
        </Button>
        <output className="ms-2 text-meta text-muted-foreground">{opened}</output>
      </div>
      <div role="group" aria-label="Rendered">
        {isShown && isFile && <SimpleMarkdownRenderer content={text} allowRawHtml frontmatter="properties" />}
        {isShown && !isFile && (
          <MarkdownRenderer
            content={text}
            part={part}
            messageId="msg_1"
            isStreaming={isStreaming}
            onShowPopup={({ title, image }) => {
              // `index` counts from 0, so the first of three pictures reads "1 of 3". Without an
              // image the title stands alone.
              setOpened(`Large: ${title}${image ? `, ${image.index + 1} of ${image.gallery.length}` : ''}`)
            }}
          />
        )}
      </div>
    </RuntimeApisContext>
  )
}

/** As inside an editor, which opens files itself: here it only says which one. */
function createEditorApis(tell: (text: string) => void): RuntimeApis {
  const apis = createWebRuntimeApis()
  const editor = { openFile: async (path: string, line = 1, column = 1) => tell(`Opened: ${path}:${line}:${column}`) }
  // Copies both levels it changes, so the object from `createWebRuntimeApis` keeps its own
  // `runtime`. The editor consists of `openFile` alone, hence the cast.
  const ofEditor = { ...apis, runtime: { ...apis.runtime, isVSCode: true }, editor: editor as RuntimeApis['editor'] }
  // The same object is handed out twice, here and through the context, so that both ways lead to
  // this editor.
  setActiveRuntimeApis(ofEditor)
  return ofEditor
}
