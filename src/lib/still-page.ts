/** Of two targets the first one counts. */
const linkToWeb = /<(?:a|area)(?=\s(?:[^<>]*\s)?href\s*=\s*(?:["']\s*)?(?:https?:)?\/\/)/gi

/**
 * Links to the web open in a tab of their own: in the frame they would bring in what a still page keeps out, and most sites refuse to
 * be shown in one.
 */
export function leadLinksOut(page: string): string {
  return page.replace(linkToWeb, '$& target=_blank')
}

const fromTop = /(<[a-z][^<>]*?\s(?:href|src)\s*=\s*["']?)\/(?!\/)/gi

/** What begins at the top of its site lies at `top`, with a "/" at the end. */
export function leadToTop(page: string, top: string): string {
  return page.replace(fromTop, (_all, before: string) => before + top)
}
