import { revealHiddenCharacters } from '../../lib/hidden-characters'
import { mergeClassNames } from '../class-names'
import { FileIcon } from '../icons/file-icon'
import { TextEffect } from './text-effect'

type PathProps = {
  path: string
  /** Takes the free width of its row. */
  fill?: boolean
  /** In place of the path, as its tooltip. */
  title?: string
  className?: string
}

/** A path whose end stays visible: short of room, the folders lose their beginning. */
export function PathTitle(props: PathProps) {
  return <SplitPath {...props} folderClassName="text-muted-foreground" nameClassName="text-foreground" />
}

/** The same in the colours of tool calls, behind the icon of the file's type. */
export function ToolPathTitle({ showIcon = true, ...props }: PathProps & { animate?: boolean; showIcon?: boolean }) {
  return <SplitPath {...props} showIcon={showIcon} folderClassName="text-(--tools-description)" nameClassName="text-(--tools-title)" />
}

type SplitPathProps = PathProps & { animate?: boolean; showIcon?: boolean; folderClassName: string; nameClassName: string }

function SplitPath(props: SplitPathProps) {
  const { path, title = path, fill = true, animate = false, showIcon = false, className, folderClassName, nameClassName } = props
  const nameStart = path.replace(/\/$/, '').lastIndexOf('/') + 1
  const root = nameStart > 0 && path.startsWith('/') ? '/' : ''
  const folders = path.slice(root.length, nameStart)
  return (
    <span className={mergeClassNames('flex min-w-0 items-center', fill && 'flex-1', className)}>
      <span dir="ltr" title={title} className="flex min-w-0 items-center overflow-hidden font-mono text-meta leading-5 whitespace-nowrap">
        {showIcon && <FileIcon filePath={path} className="me-1.5 size-3.5" />}
        {root && <span className={folderClassName}>{root}</span>}
        {folders && (
          <span dir="rtl" className={`truncate ${folderClassName}`}>
            <bdi dir="ltr">{revealHiddenCharacters(folders)}</bdi>
          </span>
        )}
        <TextEffect
          variant={animate ? 'generate-effect' : 'static'}
          className={`shrink-0 truncate ${showIcon ? 'max-w-[calc(100%-1.25rem)]' : 'max-w-full'} ${nameClassName}`}
        >
          {revealHiddenCharacters(path.slice(nameStart))}
        </TextEffect>
      </span>
    </span>
  )
}
