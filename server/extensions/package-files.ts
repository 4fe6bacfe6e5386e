import { join } from 'node:path'
import { packageConnections, packagePolicy } from '../../src/contract/extension-policy'
import { extensionFilesPath } from '../../src/contract/extensions'
import { beginPage } from '../files/begin-page'
import { fileCall, refusal } from '../files/file-failures'
import { readMediaType } from '../files/reading'
import { type OpenFile, openRegularFile, serveFile } from '../files/serve-file'
import { HttpFailure } from '../http/failure'
import type { Routes } from '../services'
import type { InstalledExtensions } from './installed'

/**
 * What the frames of extensions load. They have no authority of their own: the secret in the address opens the files of one package,
 * and nothing else.
 */
export function enterPackageFiles({ http }: Pick<Routes, 'http'>, open: () => Promise<InstalledExtensions>): void {
  http.get(
    `${extensionFilesPath}:key/*`,
    fileCall(async (context) => {
      const url = new URL(context.req.url)
      const [key = '', ...segments] = url.pathname.slice(extensionFilesPath.length).split('/')
      const extension = (await open()).findFiles(key)
      if (!extension) throw new HttpFailure(404, 'This extension has been removed, or replaced by another version.')
      const names = segments.map(decodeName)
      const file = await openRegularFile(join(extension.folder, ...names))
      const type = await readMediaType(file, names.at(-1)!)
      const origins = extension.guest.granted.includes('origins') ? extension.guest.ask.origins : []
      const answer = type.startsWith('text/html') ? servePage : serveFile
      return answer(context.req.raw, file, {
        'content-type': type,
        // Frames without an origin load scripts and fonts as any foreign page does.
        'access-control-allow-origin': '*',
        'cross-origin-resource-policy': 'cross-origin',
        // "http:" also stands for https, which a proxy may speak. Without a scheme Safari lets nothing in, as the page has no origin.
        'content-security-policy': `sandbox allow-scripts; ${packagePolicy(`http://${url.host}${extensionFilesPath}${key}/`, origins, !/xml/.test(type))}`,
        'connection-allowlist': packageConnections(origins, 'response-origin'),
        'x-dns-prefetch-control': 'off',
        'x-content-type-options': 'nosniff',
        'referrer-policy': 'no-referrer',
        'cache-control': 'no-store',
      })
    }),
  )
}

/**
 * WebRTC passes the content policy. A browser that forbids it ends the process of all pages for one attempt, so a page never has it.
 * Read as single bytes, so that every encoding stays as it is.
 */
async function servePage(_request: Request, { handle }: OpenFile, headers: Record<string, string>): Promise<Response> {
  try {
    const page = await handle.readFile('latin1')
    const script = 'delete window.RTCPeerConnection;delete window.webkitRTCPeerConnection'
    return new Response(Buffer.from(beginPage(page, script), 'latin1'), { headers })
  } finally {
    await handle.close()
  }
}

/** An encoded slash is no part of a name, and no name leads out of the package. */
function decodeName(segment: string): string {
  try {
    const name = decodeURIComponent(segment)
    if (!/[/\\\0]/.test(name) && !/^\.*$/.test(name)) return name
  } catch {
    // Not percent-encoded text.
  }
  throw refusal('not-found')
}
