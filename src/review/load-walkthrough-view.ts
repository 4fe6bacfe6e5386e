/** By itself, because whoever fetches the view names all its files, and the first screen's script has no room for them. */
export function loadWalkthroughView() {
  return import('./walkthrough/walkthrough-view').then((module) => module.WalkthroughView)
}
