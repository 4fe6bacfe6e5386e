/*
 * Builds a page of buttons that send requests through `ask` and writes each outcome, answer or
 * error, into the `answer` element. Snapshots that arrive as `workspace` and `shells` messages go
 * there too, so whatever comes last replaces what stood before. The `ready` message fills
 * `context` and the place and session texts. The same page also serves as the popover that one of
 * its buttons opens.
 */
import { ask, on } from './morvalen.js'

const byId = (id) => document.getElementById(id)
/**
 * Stays null until a `ready` without a popover arrives. The button that sends a message reads
 * `context.session`, so it depends on that.
 */
let context = null

// The import has already said hello before this line runs, but a reply can only arrive as a later
// event, so this listener is in place in time. It runs after the one in `morvalen.js` that sets
// the theme, because listeners are called in the order they were added.
on('ready', (next) => {
  // A popover shows the same page, with what was handed over.
  if (next.popover) return void (document.body.textContent = next.popover.data.text)
  context = next
  byId('place').textContent = next.directory ?? 'No project is open'
  byId('session').textContent = next.session ? `${next.session.title}${next.session.busy ? ' (at work)' : ''}` : ''
  if (next.item) show({ item: next.item })
})
on('workspace', ({ snapshot }) => show(snapshot))
on('shells', ({ snapshot }) => show(snapshot))

// Keys that are pressed in the page reach nobody else.
addEventListener('keydown', ({ key }) => key === 'Escape' && ask('popover-close', { id: 'help', reason: 'escape' }).catch(() => {}))

function show(answer) {
  byId('answer').textContent = typeof answer === 'string' ? answer : JSON.stringify(answer, null, 2)
}

const item = { id: '12', title: 'The lamp flickers', url: 'https://example.org/issues/12', text: 'It does so at high tide.' }

// Each button asks for one thing. Its text is what the button says.
const groups = {
  Window: {
    'Say hello': () => ask('toast', { kind: 'success', message: 'Hello from an extension', copy: true }),
    'Show a number': () => ask('badge', { count: 3 }),
    'Open a page': () => ask('open-url', { url: 'https://example.org' }),
    'Show the files': () => ask('open-surface', { surfaceId: 'file' }),
    'Copy a text': () => ask('clipboard-write', { text: 'Copied by an extension' }),
    'Explain this': (button) => {
      // Measured at the click and relative to the viewport of this page, so scrolling is already
      // counted in.
      const { x, y, width, height } = button.getBoundingClientRect()
      return ask('popover-open', {
        id: 'help',
        anchor: { x, y, width, height },
        width: 220,
        height: 48,
        side: 'bottom',
        data: { text: 'A small page beside a button' },
      })
    },
    Close: () => ask('close'),
  },
  Chat: {
    'Write into the message': () => ask('compose', { text: 'Look after the lamp.' }),
    'Attach an issue': () => ask('attach', item),
    'Send a message': () => ask('prompt', { text: 'Which files are there?', send: true, sessionId: context.session?.id }),
    'Link an issue': () => ask('session-link', item),
    'Start a session': () => ask('start-session', item),
  },
  Workspace: {
    'List projects': () => ask('workspace-read', { kind: 'projects' }),
    'Follow sessions': async () => {
      const { projects } = await ask('workspace-read', { kind: 'projects' })
      // Follows the first project only. Unsubscribing has to name the same `subscriptionId`.
      return ask('workspace-subscribe', { subscriptionId: 'sessions', query: { kind: 'sessions', projectId: projects[0].id } })
    },
    'Follow no more': () => ask('workspace-unsubscribe', { subscriptionId: 'sessions' }),
    'Open the last session': async () => {
      const { projects } = await ask('workspace-read', { kind: 'projects' })
      const { sessions } = await ask('workspace-read', { kind: 'sessions', projectId: projects[0].id })
      // A plain string is a valid outcome too: `show` prints it without quotes.
      return sessions[0] ? ask('open-session', { sessionId: sessions[0].id }) : 'There is none'
    },
    'Follow commands': () => ask('shells-subscribe', { subscriptionId: 'shells', scope: { kind: 'global' } }),
  },
  Files: {
    'List files': () => ask('file-list', { path: '.' }),
    'Read the readme': () => ask('file-read', { path: 'README.md' }),
    'Show the last commit': async () => {
      const { content } = await ask('file-read', { path: '.git/refs/heads/main' })
      // Git ends a ref file with a line break, which must not become part of the hash.
      return ask('open-commit', { sha: content.trim() })
    },
    'Write a file': () => ask('file-write', { path: 'tour.txt', content: 'Written by an extension\n' }),
    'Look at that file': () => ask('file-stat', { path: 'tour.txt' }),
  },
  Server: {
    'Count visits': async () => {
      // With nothing stored yet `value` is 0, so the first click stores 1 and shows "Visit 1". The
      // write is awaited before the text is returned, so a failed write shows its error instead of
      // a count.
      const { value = 0 } = await ask('storage', { op: 'get', key: 'visits' })
      await ask('storage', { op: 'set', key: 'visits', value: value + 1 })
      return `Visit ${value + 1}`
    },
    'Count on this device': async () => {
      const { value = 0 } = await ask('storage', { scope: 'device', op: 'get', key: 'visits' })
      await ask('storage', { scope: 'device', op: 'set', key: 'visits', value: value + 1 })
      return `Visit ${value + 1} on this device`
    },
    'Ask the model': () => ask('generate', { prompt: 'Name a lighthouse.' }),
    'Ask the service': () => ask('service-request', { method: 'GET', path: '/tide' }),
    'Is it running?': () => ask('service-status'),
  },
}

for (const [name, buttons] of Object.entries(groups)) {
  const group = document.createElement('fieldset')
  group.append(Object.assign(document.createElement('legend'), { textContent: name }))
  for (const [label, run] of Object.entries(buttons)) {
    const button = Object.assign(document.createElement('button'), { type: 'button', textContent: label })
    button.onclick = async () => {
      try {
        // `await` takes promises and plain values alike. Only null and undefined become "Done"; an
        // answer of 0, false or an empty string is shown as it is.
        show((await run(button)) ?? 'Done')
      } catch (error) {
        show(`${error.code}: ${error.message}`)
      }
    }
    group.append(button)
  }
  byId('buttons').append(group)
}
