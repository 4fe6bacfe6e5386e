// Tests and measurements ask servers of this machine as a window of theirs would: without its header nobody passes for the user.
const name = 'x-morvalen-window'
const send = globalThis.fetch

// Test files that share their process share this, too.
if (!send.isOfWindow) {
  const sendAsWindow = (input, init) => {
    const isRequest = input instanceof Request
    if (!/^https?:\/\/(localhost|127\.0\.0\.1)[:/]/.test(isRequest ? input.url : String(input))) return send(input, init)
    const headers = new Headers(init?.headers ?? (isRequest ? input.headers : undefined))
    if (!headers.has(name)) headers.set(name, '1')
    return send(input, { ...init, headers })
  }
  globalThis.fetch = Object.assign(sendAsWindow, { isOfWindow: true })
}

// Since version 24 Node.js has locks as browsers do, but none that go by the clock of a test. Tests of locks bring their own.
if (globalThis.navigator?.locks) Object.defineProperty(globalThis.navigator, 'locks', { value: undefined, configurable: true })
