// Runs before the scripts of a page that the application has put together. What such a page names only while it runs lies nowhere, so it
// is asked for here. Put there as text, it imports nothing. Nothing here protects the application: that is done outside.

const home = new URL('/', document.baseURI).href
const envelope = { channel: 'morvalen-extension', v: 1 }
const waiting = new Map()
const withoutHash = (address) => address.split('#')[0]

addEventListener('message', (event) => {
  const { source, data } = event
  const settle = source === parent && data?.type === 'result' && waiting.get(data.id)
  if (!settle) return
  event.stopImmediatePropagation()
  waiting.delete(data.id)
  settle(
    data.ok ? new Response(data.payload.bytes, { headers: { 'content-type': data.payload.type } }) : new Response(null, { status: 404 }),
  )
})

function load(address) {
  const id = `package-file-${Math.random()}`
  parent.postMessage({ ...envelope, type: 'package-file', id, payload: { path: withoutHash(address).slice(home.length) } }, '*')
  return new Promise((resolve) => waiting.set(id, resolve))
}

const fetchOutside = fetch
window.fetch = async (...wanted) => {
  const { url, signal } = new Request(...wanted)
  if (!url.startsWith(home)) return fetchOutside(...wanted)
  signal.throwIfAborted()
  return load(url)
}

// An element that a script has made looks for its file where there is none, and is then given it.
addEventListener(
  'error',
  (event) => {
    const { target } = event
    const attribute = target instanceof HTMLLinkElement ? 'href' : 'src'
    const address = target instanceof Element ? target[attribute] : null
    if (typeof address !== 'string' || !address.startsWith(home)) return
    event.stopImmediatePropagation()
    void load(address).then(async (answer) => {
      if (target[attribute] !== address) return
      if (answer.ok) target[attribute] = URL.createObjectURL(await answer.blob())
      else target.dispatchEvent(new Event('error'))
    })
  },
  true,
)

addEventListener('click', (event) => {
  const link = event.composedPath().find((element) => element instanceof Element && element.matches('a[href]'))
  if (!link || event.defaultPrevented || !link.href.startsWith(home)) return
  event.preventDefault()
  if (withoutHash(link.href) === withoutHash(document.baseURI)) location.hash = new URL(link.href).hash
  else parent.postMessage({ ...envelope, type: 'package-page', payload: { path: withoutHash(link.href).slice(home.length) } }, '*')
})
