/*
 * Holds the catalog as plain data: a list of entries, and the ids of those to be featured. Nothing
 * is fetched or run here; an entry only describes its components, which are either MCP servers,
 * remote with an address or local with a package, or skills, found by a source and a path within
 * it. The two lists are tied by id alone: "supabase" and "cloudflare" must each match an entry
 * below. Because the ids are plain strings, the compiler doesn't notice when an entry is renamed
 * and the featured list is not.
 */
import type { CatalogEntry } from './catalog-entry'

// What the catalog offers, by the makers of what it works with. An address or package belongs here once its maker names it: a guessed
// one would run the program of a stranger.

/** What most people look for, in this order. */
export const featuredEntries = ['supabase', 'cloudflare']

/**
 * The type checks the shape of each entry, but not that an id is used only once. Texts are given
 * as translation keys, whose last part is the id in camel case: "shopify-dev" has
 * "integrationsCatalog.entry.shopifyDev". How a server is entered differs: Sanity, Sentry and
 * Stripe have a sign-in, Context7 takes an optional token, Supabase names the variable for its
 * token, and Cloudflare's asks for none of these. A name in braces within an option refers to the
 * id of an input, so "projectRef" must be spelled alike in both places. One entry may bring
 * several components, as Chrome DevTools does with a server and four skills from one source.
 */
export const catalogEntries: readonly CatalogEntry[] = [
  {
    id: 'context7', name: 'Context7', descriptionKey: 'integrationsCatalog.entry.context7', detailsKey: 'integrationsCatalog.details.context7',
    publisher: 'Upstash', isOfficial: true, categories: ['code'],
    homepage: 'https://context7.com', icon: 'book-open',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.context7.com/mcp', token: { isOptional: true, page: 'https://context7.com/dashboard' } }],
  },
  {
    id: 'shopify-dev', name: 'Shopify Dev', descriptionKey: 'integrationsCatalog.entry.shopifyDev', detailsKey: 'integrationsCatalog.details.shopifyDev',
    publisher: 'Shopify', isOfficial: true, categories: ['code'],
    homepage: 'https://shopify.dev', icon: 'code-box',
    components: [{ kind: 'mcp', type: 'local', package: '@shopify/dev-mcp' }],
  },
  {
    id: 'chakra-ui', name: 'Chakra UI', descriptionKey: 'integrationsCatalog.entry.chakraUi', detailsKey: 'integrationsCatalog.details.chakraUi',
    publisher: 'Chakra UI', isOfficial: true, categories: ['design'],
    homepage: 'https://chakra-ui.com', icon: 'palette',
    components: [{ kind: 'mcp', type: 'local', package: '@chakra-ui/react-mcp' }],
  },
  {
    id: 'mui', name: 'MUI', descriptionKey: 'integrationsCatalog.entry.mui', detailsKey: 'integrationsCatalog.details.mui',
    publisher: 'MUI', isOfficial: true, isBeta: true, categories: ['design'],
    homepage: 'https://mui.com', icon: 'layout-column',
    components: [{ kind: 'mcp', type: 'local', package: '@mui/mcp' }],
  },
  {
    id: 'supabase', name: 'Supabase', descriptionKey: 'integrationsCatalog.entry.supabase', detailsKey: 'integrationsCatalog.details.supabase',
    publisher: 'Supabase', isOfficial: true, isBeta: true, categories: ['data'],
    homepage: 'https://supabase.com/docs/guides/ai-tools/mcp', icon: 'database-2',
    inputs: [{ id: 'projectRef', labelKey: 'integrationsCatalog.input.projectRef', placeholder: 'abcdefghijklmnopqrst' }],
    components: [{
      kind: 'mcp', type: 'local', package: '@supabase/mcp-server-supabase', options: ['--project-ref={projectRef}'], token: { variable: 'SUPABASE_ACCESS_TOKEN' },
    }],
  },
  {
    id: 'sanity', name: 'Sanity', descriptionKey: 'integrationsCatalog.entry.sanity', detailsKey: 'integrationsCatalog.details.sanity',
    publisher: 'Sanity', isOfficial: true, categories: ['data'],
    homepage: 'https://www.sanity.io', icon: 'file-list-2',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.sanity.io', hasSignIn: true }],
  },
  {
    id: 'playwright', name: 'Playwright', descriptionKey: 'integrationsCatalog.entry.playwright', detailsKey: 'integrationsCatalog.details.playwright',
    publisher: 'Microsoft', isOfficial: true, isBeta: true, categories: ['quality'],
    homepage: 'https://playwright.dev', icon: 'global',
    components: [{ kind: 'mcp', type: 'local', package: '@playwright/mcp' }],
  },
  {
    id: 'sentry', name: 'Sentry', descriptionKey: 'integrationsCatalog.entry.sentry', detailsKey: 'integrationsCatalog.details.sentry',
    publisher: 'Sentry', isOfficial: true, categories: ['quality'],
    homepage: 'https://github.com/getsentry/sentry-mcp', icon: 'bug',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.sentry.dev/mcp', hasSignIn: true }],
  },
  {
    id: 'chrome-devtools', name: 'Chrome DevTools', descriptionKey: 'integrationsCatalog.entry.chromeDevtools', detailsKey: 'integrationsCatalog.details.chromeDevtools',
    publisher: 'Google', isOfficial: true, categories: ['quality'],
    homepage: 'https://github.com/ChromeDevTools/chrome-devtools-mcp', icon: 'tools',
    components: [
      { kind: 'mcp', type: 'local', package: 'chrome-devtools-mcp' },
      { kind: 'skill', source: 'ChromeDevTools/chrome-devtools-mcp', subpath: 'skills/chrome-devtools' },
      { kind: 'skill', source: 'ChromeDevTools/chrome-devtools-mcp', subpath: 'skills/a11y-debugging' },
      { kind: 'skill', source: 'ChromeDevTools/chrome-devtools-mcp', subpath: 'skills/debug-optimize-lcp' },
      { kind: 'skill', source: 'ChromeDevTools/chrome-devtools-mcp', subpath: 'skills/memory-leak-debugging' },
    ],
  },
  {
    id: 'agent-browser', name: 'agent-browser', descriptionKey: 'integrationsCatalog.entry.agentBrowser', detailsKey: 'integrationsCatalog.details.agentBrowser',
    publisher: 'Vercel', isOfficial: true, categories: ['quality'],
    homepage: 'https://github.com/vercel-labs/agent-browser', icon: 'terminal-box',
    components: [{ kind: 'skill', source: 'vercel-labs/agent-browser', subpath: 'skills/agent-browser' }],
  },
  {
    id: 'cloudflare', name: 'Cloudflare', descriptionKey: 'integrationsCatalog.entry.cloudflare', detailsKey: 'integrationsCatalog.details.cloudflare',
    publisher: 'Cloudflare', isOfficial: true, categories: ['cloud'],
    homepage: 'https://developers.cloudflare.com', icon: 'cloud',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://docs.mcp.cloudflare.com/mcp' }],
  },
  {
    id: 'stripe', name: 'Stripe', descriptionKey: 'integrationsCatalog.entry.stripe', detailsKey: 'integrationsCatalog.details.stripe',
    publisher: 'Stripe', isOfficial: true, categories: ['cloud'],
    homepage: 'https://docs.stripe.com/mcp', icon: 'money-dollar-circle',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.stripe.com', hasSignIn: true }],
  },
]
