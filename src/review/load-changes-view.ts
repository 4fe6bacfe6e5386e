/** By itself, because whoever fetches the view names all its files, and the first screen's script has no room for them. */
export function loadChangesView() {
  return import('./changes-view').then((module) => module.ChangesView)
}
