// The way to Morvalen. Copy this file into your extension: it needs nothing else.

const envelope = { channel: 'morvalen-extension', v: 1 }
const waiting = new Map()
const listeners = new Map()
let count = 0

/** Asks Morvalen for something. Rejects with an error that has a `code`. */
export function ask(type, payload) {
  const id = `request-${++count}`
  parent.postMessage({ ...envelope, type, id, payload }, '*')
  return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }))
}

/** Says something that needs no answer, or is one: then with the id of the question. */
export function tell(type, payload, id) {
  parent.postMessage({ ...envelope, type, payload, ...(id && { id }) }, '*')
}

/** Listens to one type of message. The listener gets the payload, and the id of a question. */
export function on(type, listener) {
  listeners.set(type, [...(listeners.get(type) ?? []), listener])
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent || data?.channel !== envelope.channel || data.v !== envelope.v) return
  if (data.type === 'result') {
    const { resolve, reject } = waiting.get(data.id) ?? {}
    waiting.delete(data.id)
    if (data.ok) resolve?.(data.payload)
    else reject?.(Object.assign(new Error(data.error), { code: data.code }))
  } else for (const listener of listeners.get(data.type) ?? []) listener(data.payload, data.id)
})

// Look like the rest of the window, also when the theme changes.
on('ready', ({ theme, locale }) => {
  const root = document.documentElement
  root.lang = locale
  root.style.colorScheme = theme.mode
  for (const [name, value] of Object.entries(theme.tokens)) root.style.setProperty(`--${name}`, value)
})
tell('hello')
