import { type DiffLineKind, readDiffLines } from './diff-lines'

const looks: Record<DiffLineKind, string> = {
  added: 'bg-(--tools-edit-added-bg)',
  removed: 'bg-(--tools-edit-removed-bg)',
  context: '',
  header: 'text-muted-foreground',
}

/** A patch as its own text, with added and removed lines tinted. It shows whatever it is given. */
export function PlainDiffBlock({ diff }: { diff: string }) {
  return (
    <pre
      dir="ltr"
      className="m-0 overflow-auto bg-(--syntax-background) font-mono text-code break-words whitespace-pre-wrap text-(--syntax-foreground)"
    >
      {readDiffLines(diff).map(({ text, kind }, index) => (
        <span key={index} className={`block px-2 ${looks[kind]}`}>
          {text}
          {'\n'}
        </span>
      ))}
    </pre>
  )
}
