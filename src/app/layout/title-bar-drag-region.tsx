/** The top of the sidebar: with it people move a window that has no frame of the system's. */
export function TitleBarDragRegion() {
  return (
    <div aria-hidden="true" className="mv-title-bar flex shrink-0">
      <div className="app-region-drag mv-title-bar-start" />
      <div className="app-region-no-drag mv-title-bar-controls" />
      <div className="app-region-drag grow" />
    </div>
  )
}
