import { useMemo } from 'react'
import { parseGlobOutput, parseGrepOutput } from './output-parsers'

type SearchViewProps = { output: string; isCompact: boolean }

const dot = <span className="mt-[0.6lh] size-1 shrink-0 -translate-y-1/2 rounded-full bg-faint-foreground" />

export function GrepOutput({ output, isCompact }: SearchViewProps) {
  const { count, files } = useMemo(() => parseGrepOutput(output), [output])
  return (
    <div dir="ltr" className={`flex flex-col gap-2 p-3 ${isCompact ? 'text-micro' : 'text-code'}`}>
      <p className="text-muted-foreground">Found {count} {count === 1 ? 'match' : 'matches'}</p>
      {files.map(([path, matches]) => (
        <div key={path} className="font-mono">
          <p className="font-medium wrap-anywhere">{path}</p>
          {matches.map(({ lineNum, content }, index) => (
            <p key={index} className="flex gap-2 ps-3">
              {dot}
              {lineNum && <span className="shrink-0 text-muted-foreground">Line {lineNum}:</span>}
              <span className="min-w-0 wrap-anywhere">{content || '\u00a0'}</span>
            </p>
          ))}
        </div>
      ))}
    </div>
  )
}

export function GlobOutput({ output, isCompact }: SearchViewProps) {
  const { count, folders } = useMemo(() => parseGlobOutput(output), [output])
  return (
    <div dir="ltr" className={`flex flex-col gap-2 p-3 ${isCompact ? 'text-micro' : 'text-code'}`}>
      <p className="text-muted-foreground">Found {count} {count === 1 ? 'file' : 'files'}</p>
      {folders.map(([folder, names]) => (
        <div key={folder} className="font-mono">
          <p className="font-medium wrap-anywhere">{folder === '/' ? folder : `${folder}/`}</p>
          <div className={`grid gap-x-4 ps-3 ${isCompact ? 'grid-cols-1' : 'grid-cols-2'}`}>
            {names.map((name, index) => <p key={index} className="flex gap-2">{dot}<span className="truncate">{name}</span></p>)}
          </div>
        </div>
      ))}
    </div>
  )
}
