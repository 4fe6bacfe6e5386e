// A browser lets nobody into the pages of other servers. Those that a test serves may carry this script, and the stand-in for the
// desktop shell can then do in them what the shell does in every page.

export type PageMessage =
  | { type: 'mv-page-state'; isNew: boolean; url: string; title: string; icons: string[] }
  | { type: 'mv-page-problem'; message: string }
  | { type: 'mv-page-answer'; id: number; value?: unknown; error?: string }

export type PageOrder = { type: 'mv-page-script'; id: number; code: string }

/** Runs in the page, so it uses nothing from outside itself. */
export function speakToStandIn(): void {
  const send = (message: PageMessage) => parent.postMessage(message, '*')
  const tell = ({ type }: Event) => {
    const icons = [...document.querySelectorAll<HTMLLinkElement>('link[rel~="icon"]')].map(({ href }) => href)
    send({ type: 'mv-page-state', isNew: type !== 'hashchange' && type !== 'popstate', url: location.href, title: document.title, icons })
  }
  addEventListener('message', async ({ data, source }: MessageEvent<PageOrder>) => {
    if (source !== parent || data.type !== 'mv-page-script') return
    try {
      // oxlint-disable-next-line no-eval
      send({ type: 'mv-page-answer', id: data.id, value: await (0, eval)(data.code) })
    } catch (error) {
      send({ type: 'mv-page-answer', id: data.id, error: String(error) })
    }
  })
  const complain = console.error
  console.error = (...words: unknown[]) => {
    complain(...words)
    send({ type: 'mv-page-problem', message: words.join(' ') })
  }
  for (const event of ['DOMContentLoaded', 'load', 'hashchange', 'popstate']) addEventListener(event, tell)
}
