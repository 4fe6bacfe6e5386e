/*
 * Shows what content and file searches have found, grouped by file or by folder. GrepOutput and
 * GlobOutput have their text parsed into a count, notes and groups, then hand these to the same
 * Findings frame. Each group is a Group with a path as its heading and one Entry for each hit.
 * Nothing is kept between renders but the parsed result.
 */
import { type ReactNode, useMemo } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import { parseGlobOutput, parseGrepOutput } from './output-parsers'

type SearchViewProps = { output: string; isCompact: boolean }

export function GrepOutput({ output, isCompact }: SearchViewProps) {
  const { t } = useI18n()
  // Parsing splits the whole output, so it runs again only when the text changes. The paths are
  // keys of a Map in the parser, hence unique, and can serve as React keys below. Matches can
  // repeat and go by index. An empty lineNum means the line named no number, and a match without
  // content gets a non-breaking space so that its row keeps its height.
  const { count, notes, files } = useMemo(() => parseGrepOutput(output), [output])
  return (
    <Findings
      title={t(byCount(count, 'chat.toolPart.matchFound', 'chat.toolPart.matchesFound'), { count })}
      {...{ count, notes, isCompact }}
    >
      {files.map(([path, matches]) => (
        <Group key={path} path={path}>
          {matches.map(({ lineNum, content }, index) => (
            <Entry key={index}>
              {lineNum && <span className="shrink-0 text-muted-foreground">{t('chat.toolPart.matchLine', { line: lineNum })}</span>}
              <span className="min-w-0 wrap-anywhere">{content || '\u00a0'}</span>
            </Entry>
          ))}
        </Group>
      ))}
    </Findings>
  )
}

export function GlobOutput({ output, isCompact }: SearchViewProps) {
  const { t } = useI18n()
  // The path src/ui/a.ts arrives as the folder src/ui with the name a.ts, and its heading reads
  // src/ui/. The folder / is left as it is, or it would read //.
  const { count, notes, folders } = useMemo(() => parseGlobOutput(output), [output])
  return (
    <Findings title={t(byCount(count, 'chat.toolPart.fileFound', 'chat.toolPart.filesFound'), { count })} {...{ count, notes, isCompact }}>
      {folders.map(([folder, names]) => (
        <Group key={folder} path={folder === '/' ? folder : `${folder}/`}>
          <div className={`grid gap-x-4 ${isCompact ? 'grid-cols-1' : 'grid-cols-2'}`}>
            {names.map((name, index) => (
              <Entry key={index}>
                <bdi className="truncate">{name}</bdi>
              </Entry>
            ))}
          </div>
        </Group>
      ))}
    </Findings>
  )
}

/**
 * With a count of 0 the title is dropped and the notes speak alone, such as the tool's own line
 * that nothing was found. The direction is fixed, since paths and code run left to right in any
 * interface language.
 */
function Findings(props: { count: number; title: string; notes: string[]; isCompact: boolean; children: ReactNode }) {
  const { count, title, notes, isCompact, children } = props
  return (
    <div dir="ltr" className={`flex flex-col gap-2 p-3 ${isCompact ? 'text-micro' : 'text-code'}`}>
      {count > 0 && <p className="text-muted-foreground">{title}</p>}
      {children}
      {notes.map((note, index) => (
        <p key={index} className="text-muted-foreground">
          {note}
        </p>
      ))}
    </div>
  )
}

function Group({ path, children }: { path: string; children: ReactNode }) {
  return (
    <div className="font-mono">
      <p className="font-medium wrap-anywhere">
        <bdi>{path}</bdi>
      </p>
      {children}
    </div>
  )
}

/**
 * The dot is placed by line height and does not shrink, so it stays beside the first line when a
 * long match wraps.
 */
function Entry({ children }: { children: ReactNode }) {
  return (
    <p className="flex gap-2 ps-3">
      <span className="mt-[0.6lh] size-1 shrink-0 -translate-y-1/2 rounded-full bg-faint-foreground" />
      {children}
    </p>
  )
}
