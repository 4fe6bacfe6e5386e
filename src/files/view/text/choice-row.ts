/** Buttons above the lines that they are about. */
export function createChoiceRow(choices: readonly { label: string; choose: () => void }[]): HTMLElement {
  const row = document.createElement('div')
  row.className = 'mv-conflict-choices'
  for (const { label, choose } of choices) {
    const button = document.createElement('button')
    // Inside a form, a button without a type would submit it.
    button.type = 'button'
    button.textContent = label
    button.addEventListener('click', choose)
    row.append(button)
  }
  // Callers may still add to the row, such as a title in front.
  return row
}
