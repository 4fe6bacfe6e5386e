import type { ReactNode } from 'react'
import { useIsUnsaved } from '../../../files/view/use-is-unsaved'
import { isFileTab, type ContextPanelTab } from '../../../shell/context-panel/context-panel-tabs'
import { originOf } from '../../../runtime/server-address'
import { contextRailSurfaces } from '../../../shell/context-panel/context-rail'
import { useContextSurfaceViews } from '../../../shell/context-panel/context-surface-views'
import { useFavicons } from '../../../shell/context-panel/favicons'
import { isPluginSurfaceMode, type ContextSurfaceMode } from '../../../shell/context-panel/context-surfaces'
import { mergeClassNames } from '../../../ui/class-names'
import { FileIcon } from '../../../ui/icons/file-icon'
import { Icon } from '../../../ui/icons/icon'
import { PictureIcon } from '../../../ui/icons/picture-icon'

/** The small icon before a tab's title: that of its surface in the rail, or of its file. */
export function contextTabIcon(tab: ContextPanelTab): ReactNode {
  const { mode } = tab
  if (mode === 'diff') return <DiffIcon className="size-3.5" />
  if (isPluginSurfaceMode(mode)) return <PluginSurfaceIcon mode={mode} />
  if (isFileTab(tab)) return <FileTabIcon path={tab.targetPath} />
  const icon = contextRailSurfaces.find((surface) => surface.mode === mode)?.icon
  const drawn = icon && <Icon name={icon} className="size-3.5" />
  return mode === 'browser' ? <SiteIcon address={tab.targetPath ?? ''}>{drawn}</SiteIcon> : drawn
}

/** The site's own, once somebody has fetched it. */
function SiteIcon({ address, children }: { address: string; children: ReactNode }) {
  const icon = useFavicons(({ byOrigin }) => byOrigin.get(originOf(address) ?? ''))
  return icon ? <img src={icon} alt="" className="size-3.5" /> : children
}

/** With a dot while the file has unsaved text. */
function FileTabIcon({ path }: { path: string }) {
  const isUnsaved = useIsUnsaved(path)
  return (
    <span className="relative">
      <FileIcon filePath={path} className="size-3.5" />
      {isUnsaved && <span className="absolute -end-1 -top-1 size-2 rounded-full border border-background bg-primary" />}
    </span>
  )
}

/** Two columns: what was, and what is. On a button it has its colours only while the panel is open. */
export function DiffIcon({ className }: { className?: string }) {
  return (
    <span className={mergeClassNames('relative inline-grid', className)}>
      <span className="absolute inset-y-[12%] start-[12%] w-[36%] bg-error/25 in-aria-[pressed=false]:bg-current/20" />
      <span className="absolute inset-y-[12%] end-[12%] w-[36%] bg-success/25 in-aria-[pressed=false]:bg-current/20" />
      <Icon name="layout-column" className="relative size-full" />
    </span>
  )
}

function PluginSurfaceIcon({ mode }: { mode: ContextSurfaceMode }) {
  const surface = useContextSurfaceViews((state) => state.surfaces[mode]?.railSurface)
  if (surface?.iconSrc) return <PictureIcon src={surface.iconSrc} className="size-3.5" />
  return <Icon name={surface?.icon ?? 'plug-2'} className="size-3.5" />
}
