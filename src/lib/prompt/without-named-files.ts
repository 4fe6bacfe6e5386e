import { isAbsolutePath, toFileUrl } from '../paths'
import { classifyAtMentions } from './mentions'

const withoutLastSlash = (address: string) => address.replace(/\/$/, '')

/**
 * What was attached to a text, without the files that it names: they are read again when it is sent again. Those of another project
 * are not, so they stay. Of several files with the same end, a mention means the one nearest to the project's folder.
 */
export function withoutNamedFiles<File>(text: string, files: readonly File[], addressOf: (file: File) => string): File[] {
  const addresses = files.map((file) => withoutLastSlash(addressOf(file))).filter((address) => address.startsWith('file:'))
  addresses.sort((one, other) => one.length - other.length)
  const mentions = addresses.length > 0 ? classifyAtMentions(text, { knownAgentNames: new Set(), confirmedMentions: new Set() }) : []
  const isWhole = ({ name }: { name: string }) => isAbsolutePath(name)
  const elsewhere = new Set(mentions.filter(isWhole).map(({ name }) => withoutLastSlash(toFileUrl(name))))
  const own = addresses.filter((address) => !elsewhere.has(address))
  const ownMentions = mentions.filter((mention) => !isWhole(mention))
  const named = new Set(
    ownMentions.map(({ name }) => {
      const end = withoutLastSlash(toFileUrl(`/${name}`)).slice('file://'.length)
      return own.find((address) => address.endsWith(end))
    }),
  )
  return files.filter((file) => !named.has(withoutLastSlash(addressOf(file))))
}
