/** On phones an input method isn't done with the last word before something follows it. */
const longestPause = 4_000
/** In milliseconds: this long after the last key the editor has read all letters. */
const settlingTime = 50

let doneAt = 0

for (const type of ['compositionstart', 'compositionupdate']) {
  window.addEventListener(type, () => (doneAt = performance.now() + longestPause), true)
}
window.addEventListener('compositionend', () => (doneAt = performance.now() + settlingTime), true)

/** A text that changes meanwhile would tear apart the word that is being composed. */
export async function awaitInputMethod(): Promise<void> {
  while (performance.now() < doneAt) await new Promise((resolve) => setTimeout(resolve, settlingTime))
}
