/*
 * Answers the shell's commands for pages shown in a page view. Apart from the favicon command,
 * which works from its `url`, the commands that do something here go through `findOpenPage`, which
 * throws for an unknown number. A capture has the page write itself out as markup, then redraws
 * that markup in this document.
 */
import { z } from 'zod'
import { platformFetch } from '../../../runtime/platform-fetch'
import { command, type Commands, nothing } from './command'
import { findOpenPage } from './page-view'

/** What the shell does with a page that is shown in a page view. */
const onPage = { webContentsId: z.int() }

export const pageCommands: Commands = {
  desktop_browser_fetch_favicon: command({ url: z.url({ protocol: /^https?$/ }), ...onPage }, async ({ url }) => {
    // The icon travels inside the answer as a data URL, so whoever shows it needs no further
    // request.
    const icon = await (await platformFetch(url)).blob()
    return { dataUrl: await toDataUrl(icon) }
  }),
  desktop_browser_keep_page_focused: command(onPage, ({ webContentsId }) => ({ focused: findOpenPage(webContentsId) !== undefined })),
  desktop_browser_capture: command(onPage, async ({ webContentsId }) => {
    const { frame, run } = findOpenPage(webContentsId)
    const { clientWidth: width, clientHeight: height } = frame
    // The serializer writes well-formed XML, which an SVG needs; `outerHTML` would leave tags such
    // as `<br>` open.
    const content = await run('new XMLSerializer().serializeToString(document.documentElement)')
    const drawing = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="100%" height="100%">${String(content)}</foreignObject></svg>`
    const picture = new Image()
    // Encoding is needed because a bare `#` in the markup, as in a colour, would end the data and
    // begin a fragment.
    picture.src = `data:image/svg+xml,${encodeURIComponent(drawing)}`
    // An image that is not decoded yet would leave the canvas blank.
    await picture.decode()
    const canvas = Object.assign(document.createElement('canvas'), { width, height })
    canvas.getContext('2d')?.drawImage(picture, 0, 0)
    // Drops everything up to the comma, `data:image/png;base64,`, and keeps the bare base64 text.
    return { base64: canvas.toDataURL('image/png').split(',')[1], mime: 'image/png', width, height }
  }),
  desktop_browser_set_color_scheme: command(
    { ...onPage, colorScheme: z.enum(['system', 'light', 'dark']) },
    ({ webContentsId, colorScheme }) => {
      findOpenPage(webContentsId).frame.style.colorScheme = colorScheme === 'system' ? 'light dark' : colorScheme
      return null
    },
  ),
  desktop_browser_clear_data: command({ ...onPage, what: z.enum(['cookies', 'cache']), origin: z.string() }, nothing),
}

function toDataUrl(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.addEventListener('load', () => resolve(String(reader.result)))
    reader.addEventListener('error', () => reject(reader.error ?? new Error('The icon could not be read')))
    reader.readAsDataURL(blob)
  })
}
