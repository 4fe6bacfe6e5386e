/** The view opens no further windows. Links that ask for one would do nothing, so they lead on in the same tab. Runs in the page. */
function followNewWindows(): void {
  addEventListener('click', (event) => {
    const link = event.composedPath().find((element) => element instanceof HTMLAnchorElement)
    const asksForWindow = link?.target.toLowerCase() === '_blank' && /^https?:$/.test(link.protocol) && !link.hasAttribute('download')
    if (!asksForWindow || event.defaultPrevented) return
    event.preventDefault()
    location.assign(link.href)
  })
}

export const followNewWindowsScript = `(${followNewWindows})()`
