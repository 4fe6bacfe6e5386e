import { embeddedPackage } from '../../contract/extension-policy'
import { extensionFilesPath } from '../../contract/extensions'
import { runtimeFetch } from '../../runtime/request'

/** `path`: as a page has written it. It never leads out of the package, for what it would find there comes with the user's rights. */
export function loadPackageFile(filesKey: string, path: string): Promise<Response> {
  const { origin, pathname } = new URL(path, embeddedPackage)
  if (`${origin}/` !== embeddedPackage) throw new Error('Extension resource is outside its package')
  return runtimeFetch(`${extensionFilesPath}${filesKey}${pathname}`)
}
