/** For what opens below a button that was pressed: mostly that lies at the lower edge. */
export function showWhole(panel: HTMLElement | null): void {
  panel?.scrollIntoView({ block: 'nearest' })
}
