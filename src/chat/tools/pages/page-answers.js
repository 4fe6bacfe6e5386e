// Runs inside every page of the agent, like page-bridge.js. It gives the page `morvalen`:
// `submit(summary, data?)`, `waiting`, `answer`, and the window event "morvalen:answer" when the last two change.
let state = JSON.parse(document.getElementById('mv-html-render-answer').textContent)
const unanswered = new Map()
let lastId = 0

window.morvalen = {
  get waiting() {
    return state.waiting
  },
  get answer() {
    return state.answer
  },
  submit: (summary, data = null) =>
    new Promise((resolve, reject) => {
      if (parent === window) throw new Error('This page is not waiting for an answer')
      const params = { content: [{ text: String(summary ?? '') }], _meta: { 'morvalen/data': JSON.parse(JSON.stringify(data)) } }
      unanswered.set(++lastId, (error) => (error ? reject(new Error(error)) : resolve()))
      parent.postMessage({ type: 'mv-submit', id: lastId, params }, '*')
    }),
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent) return
  if (data?.type === 'mv-submit-reply') {
    unanswered.get(data.id)?.(data.error)
    unanswered.delete(data.id)
  } else if (data?.type === 'mv-answer-state') {
    state = { waiting: data.waiting, answer: data.answer }
    dispatchEvent(new CustomEvent('morvalen:answer', { detail: state }))
  }
})
