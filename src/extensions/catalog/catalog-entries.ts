import type { TranslationKey } from '../../i18n/translate'
import type { IconName } from '../../ui/icons/icon'

// What the catalog offers: MCP servers by the makers of what they work with. An address or package belongs here once its maker names it:
// a guessed one would run the program of a stranger.

export const catalogCategories = ['code', 'design', 'data', 'quality'] as const
export type CatalogCategory = (typeof catalogCategories)[number]

/** Something that the server needs to know. It takes the place of its id in braces. */
export type CatalogInput = { id: string; labelKey: TranslationKey; placeholder: string }

type CatalogToken = {
  isOptional?: boolean
  /** Where people get one. */
  page?: string
}

export type CatalogEntry = {
  /** The server gets it as its name. */
  id: string
  name: string
  descriptionKey: TranslationKey
  publisher: string
  category: CatalogCategory
  homepage: string
  icon: IconName
  inputs?: readonly CatalogInput[]
  server:
    | { type: 'remote'; url: string; token?: CatalogToken }
    /** A package that Node.js runs. `variable`: where it looks for its token. */
    | { type: 'local'; package: string; options?: readonly string[]; token?: CatalogToken & { variable: string } }
}

export const catalogEntries: readonly CatalogEntry[] = [
  {
    id: 'context7', name: 'Context7', descriptionKey: 'integrationsCatalog.entry.context7', publisher: 'Upstash', category: 'code',
    homepage: 'https://context7.com', icon: 'book-open',
    server: { type: 'remote', url: 'https://mcp.context7.com/mcp', token: { isOptional: true, page: 'https://context7.com/dashboard' } },
  },
  {
    id: 'shopify-dev', name: 'Shopify Dev', descriptionKey: 'integrationsCatalog.entry.shopifyDev', publisher: 'Shopify', category: 'code',
    homepage: 'https://shopify.dev', icon: 'code-box',
    server: { type: 'local', package: '@shopify/dev-mcp' },
  },
  {
    id: 'chakra-ui', name: 'Chakra UI', descriptionKey: 'integrationsCatalog.entry.chakraUi', publisher: 'Chakra UI', category: 'design',
    homepage: 'https://chakra-ui.com', icon: 'palette',
    server: { type: 'local', package: '@chakra-ui/react-mcp' },
  },
  {
    id: 'mui', name: 'MUI', descriptionKey: 'integrationsCatalog.entry.mui', publisher: 'MUI', category: 'design',
    homepage: 'https://mui.com', icon: 'layout-column',
    server: { type: 'local', package: '@mui/mcp' },
  },
  {
    id: 'supabase', name: 'Supabase', descriptionKey: 'integrationsCatalog.entry.supabase', publisher: 'Supabase', category: 'data',
    homepage: 'https://supabase.com/docs/guides/ai-tools/mcp', icon: 'database-2',
    inputs: [{ id: 'projectRef', labelKey: 'integrationsCatalog.input.projectRef', placeholder: 'abcdefghijklmnopqrst' }],
    server: {
      type: 'local', package: '@supabase/mcp-server-supabase', options: ['--project-ref={projectRef}'], token: { variable: 'SUPABASE_ACCESS_TOKEN' },
    },
  },
  {
    id: 'sanity', name: 'Sanity', descriptionKey: 'integrationsCatalog.entry.sanity', publisher: 'Sanity', category: 'data',
    homepage: 'https://www.sanity.io', icon: 'file-list-2',
    server: { type: 'remote', url: 'https://mcp.sanity.io' },
  },
  {
    id: 'playwright', name: 'Playwright', descriptionKey: 'integrationsCatalog.entry.playwright', publisher: 'Microsoft', category: 'quality',
    homepage: 'https://playwright.dev', icon: 'global',
    server: { type: 'local', package: '@playwright/mcp' },
  },
  {
    id: 'sentry', name: 'Sentry', descriptionKey: 'integrationsCatalog.entry.sentry', publisher: 'Sentry', category: 'quality',
    homepage: 'https://github.com/getsentry/sentry-mcp', icon: 'bug',
    server: { type: 'remote', url: 'https://mcp.sentry.dev/mcp' },
  },
]
