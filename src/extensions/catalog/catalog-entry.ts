import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon'

export const catalogCategories = ['code', 'design', 'cloud', 'data', 'quality'] as const
export type CatalogCategory = (typeof catalogCategories)[number]

/** Something that the server needs to know. It takes the place of its id in braces. */
export type CatalogInput = { id: string; labelKey: TranslationKey; placeholder: string }

type CatalogToken = {
  isOptional?: boolean
  /** Where people get one. */
  page?: string
}

/** The tools of an MCP server. */
export type CatalogServer = { kind: 'mcp' } &
  /** `hasSignIn`: with a browser, once it is set up. */
  (
    | { type: 'remote'; url: string; token?: CatalogToken; hasSignIn?: true }
    /** A package that Node.js runs. `variable`: where it looks for its token. */
    | { type: 'local'; package: string; options?: readonly string[]; token?: CatalogToken & { variable: string } }
  )
/** Instructions for the agent: a folder of a repository at GitHub, such as "ada/lamps". */
export type CatalogSkill = { kind: 'skill'; source: string; subpath: string }
/** A package that OpenCode loads. */
export type CatalogPlugin = { kind: 'plugin'; spec: string; license?: string }
/** Adds to this application. It asks for its rights before it runs. */
export type CatalogExtension = { kind: 'extension'; guestId: string; gitUrl: string }

export type CatalogComponent = CatalogServer | CatalogSkill | CatalogPlugin | CatalogExtension

/** A product, with all that is set up for it in one step. At most one of its components is a server. */
export type CatalogEntry = {
  /** The server gets it as its name. */
  id: string
  name: string
  descriptionKey: TranslationKey
  /** What it is good for, in some sentences. */
  detailsKey: TranslationKey
  publisher: string
  /** The publisher also makes what it works with. */
  isOfficial?: true
  /** The extension has no version 1 yet. */
  isBeta?: true
  categories: readonly CatalogCategory[]
  homepage: string
  icon: IconName
  /** What people know its maker by, dark enough for a white icon. */
  color: string
  inputs?: readonly CatalogInput[]
  components: readonly CatalogComponent[]
}
