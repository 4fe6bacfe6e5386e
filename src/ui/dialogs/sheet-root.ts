/** The place of the sheets. The composer watches its children to know whether one is open. */
export function sheetRoot(): HTMLElement {
  const existing = document.getElementById('mobile-overlay-root')
  if (existing) return existing
  const root = document.createElement('div')
  root.id = 'mobile-overlay-root'
  document.body.append(root)
  return root
}

/** Sheets keep beside what shows left and right of the chat (px). Set here and not for the whole page, which would be styled anew. */
export function setSheetInsets(left: number, right: number): void {
  const { style } = sheetRoot()
  style.setProperty('--mv-chat-inset-left', `${left}px`)
  style.setProperty('--mv-chat-inset-right', `${right}px`)
}
