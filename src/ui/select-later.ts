/** Selects what a field shows once its key or click is over: whoever types on means another text. */
export const selectLater = (field: HTMLInputElement) => requestAnimationFrame(() => document.activeElement === field && field.select())
