/*
 * Shows the two editors for files: one for code, with switches for its modes, and one for notes in
 * Markdown. In both, the text lives in the section's state and comes back through onChange, so it
 * can also be changed from outside the editor. Nothing is written to a disk: saving only counts
 * up.
 */
import { useState } from 'react'
import { CodeEditor } from '../../files/editor/code-editor'
import { EditPreviewToggle } from '../../files/editor/edit-preview-toggle'
import { useFileLanguage } from '../../files/editor/file-language'
import { NoteEditor } from '../../files/editor/notes/note-editor'
import { Button } from '../../ui/button'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'File editor',
  sections: [
    { title: 'Code', render: Code },
    { title: 'A note', render: Note },
  ],
}

const code = `import { wait } from './wait'

// Tries again, each time after twice as long.
export async function retry<Value>(run: () => Promise<Value>, times = 3): Promise<Value> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await run()
    } catch (error) {
      if (attempt === times) throw new Error(\`Gave up after \${times} attempts\`, { cause: error })
      await wait(100 * 2 ** attempt)
    }
  }
}

${Array.from({ length: 60 }, (_, index) => `export const limit${index + 1} = ${index * 10}`).join('\n')}
`

/**
 * Made once, outside the component, so the editor gets the same array at each render and not a new
 * one at each key press.
 */
const comments = [
  { id: 'first', afterLine: 5, content: <p className="m-2 rounded-lg border bg-card px-3 py-2">Why is there no end to this loop?</p> },
]

function Code() {
  // The button for a change on the disk replaces two places in the latest text, one near the top
  // and one in the last line: times = 3 becomes times = 5, and limit60 becomes last. Pressed
  // again, it finds neither and leaves the text alone.
  const [text, setText] = useState(code)
  const [isPreview, setPreview] = useState(false)
  const [isReadOnly, setReadOnly] = useState(false)
  const [hasVimKeys, setVimKeys] = useState(false)
  const [isDetached, setDetached] = useState(false)
  // Changed from two sides: by the chip and, through onSearchOpenChange, by the editor itself. The
  // chip therefore stays right when the search is closed from within the editor.
  const [isSearching, setSearching] = useState(false)
  const [saves, setSaves] = useState(0)
  const language = useFileLanguage('retry.ts', text)
  // Without as const the rows would be arrays of mixed values, and TypeScript would not let setOn
  // be called.
  const toggles = [
    ['Read only', isReadOnly, setReadOnly],
    ['Vim keys', hasVimKeys, setVimKeys],
    ['Out of the page', isDetached, setDetached],
    ['Find', isSearching, setSearching],
  ] as const
  return (
    <>
      <div className="flex flex-wrap items-center gap-2">
        {toggles.map(([label, isOn, setOn]) => (
          <Button key={label} variant="chip" size="xs" aria-pressed={isOn} onClick={() => setOn(!isOn)}>
            {label}
          </Button>
        ))}
        <Button
          variant="outline"
          size="xs"
          onClick={() => setText((latest) => latest.replace('times = 3', 'times = 5').replace('limit60', 'last'))}
        >
          Change the file on the disk
        </Button>
        <EditPreviewToggle currentMode={isPreview ? 'preview' : 'edit'} onToggle={() => setPreview(!isPreview)} />
        <span role="status" className="text-meta text-muted-foreground">
          Saved {saves} times
        </span>
      </div>
      <CodeEditor
        value={text}
        onChange={setText}
        extensions={language}
        className="h-96 overflow-hidden rounded-lg border"
        ariaLabel="retry.ts"
        readOnly={isReadOnly}
        vimMode={hasVimKeys}
        detached={isDetached}
        highlightLines={{ start: 7, end: 8 }}
        blockWidgets={comments}
        enableSearch
        searchOpen={isSearching}
        onSearchOpenChange={setSearching}
        onSave={async () => {
          setSaves(saves + 1)
          // Tells the editor that the save went well.
          return true
        }}
      />
    </>
  )
}

/**
 * Holds one of each common form: heading, bold, inline code, link, list, italics, quote and a
 * fenced block. The backticks are escaped because the note is itself a template literal.
 */
const note = `# Before the release

Ask **Ada** about the \`retry\` rules, see [the plan](https://example.org/plan).

- a list
- of *two* things

> Never on a Friday.

\`\`\`sh
npm run release
\`\`\`
`

function Note() {
  // Starts from the sample at each mount. Leaving the field does nothing here, so changes last as
  // long as the section is shown.
  const [text, setText] = useState(note)
  return (
    <div className="flex h-80 flex-col rounded-lg border p-4">
      <NoteEditor value={text} onChange={setText} onBlur={() => {}} ariaLabel="Note" maxLength={2_000} />
    </div>
  )
}
