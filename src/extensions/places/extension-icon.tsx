/*
 * Finds the picture of an extension and shows it, with a puzzle piece as long as there is none. An
 * SVG is read first: if it uses currentcolor, its text becomes a data address that takes the text
 * color. Any other picture is loaded from its own address.
 */
import { useEffect, useState } from 'react'
import { extensionFilesPath, type Guest } from '../../contract/extensions'
import { loadableAddress } from '../../runtime/loadable-address'
import { getRuntimeUrls } from '../../runtime/urls'
import { Icon } from '../../ui/icons/icon'
import { asTextColored, PictureIcon } from '../../ui/icons/picture-icon'
import { loadPackageFile } from '../embedding/load-package-file'

/** The address of the picture that a package brings along. */
export async function findExtensionIcon({ icon, filesKey }: Pick<Guest, 'icon' | 'filesKey'>): Promise<string | undefined> {
  if (!icon) return undefined
  // Encoded piece by piece, so that the slashes remain: 'img/my icon.svg' becomes
  // 'img/my%20icon.svg'.
  const path = icon.split('/').map(encodeURIComponent).join('/')
  const drawing = /\.svg$/i.test(icon) ? await readDrawing(filesKey, path) : ''
  // Within a picture the color of the text is black, also on a dark ground.
  if (/\bcurrentcolor\b/i.test(drawing)) return asTextColored(`data:image/svg+xml,${encodeURIComponent(drawing)}`)
  return loadableAddress(getRuntimeUrls().api(`${extensionFilesPath}${filesKey}/${path}`)).catch(() => undefined)
}

async function readDrawing(filesKey: string, path: string): Promise<string> {
  // A failed read does not reject. The caller then goes on with the plain address of the picture.
  const answer = await loadPackageFile(filesKey, path).catch(() => null)
  return answer?.ok ? answer.text() : ''
}

export function ExtensionIcon({ guest, className = 'size-4' }: { guest: Guest; className?: string }) {
  const { icon, filesKey } = guest
  const [source, setSource] = useState<string>()
  useEffect(() => {
    // An answer for an earlier icon may come late and must not replace the newer one.
    let isWanted = true
    void findExtensionIcon({ icon, filesKey }).then((found) => isWanted && setSource(found))
    return () => {
      isWanted = false
    }
  }, [icon, filesKey])
  return source ? <PictureIcon src={source} className={className} /> : <Icon name="puzzle" className={`shrink-0 ${className}`} />
}
