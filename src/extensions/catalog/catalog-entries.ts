import type { CatalogEntry } from './catalog-entry'

// What the catalog offers, by the makers of what it works with. An address or package belongs here once its maker names it: a guessed
// one would run the program of a stranger.

/** What most people look for, in this order. */
export const featuredEntries = ['supabase', 'cloudflare']

export const catalogEntries: readonly CatalogEntry[] = [
  {
    id: 'context7', name: 'Context7', descriptionKey: 'integrationsCatalog.entry.context7', publisher: 'Upstash', categories: ['code'],
    homepage: 'https://context7.com', icon: 'book-open',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.context7.com/mcp', token: { isOptional: true, page: 'https://context7.com/dashboard' } }],
  },
  {
    id: 'shopify-dev', name: 'Shopify Dev', descriptionKey: 'integrationsCatalog.entry.shopifyDev', publisher: 'Shopify', categories: ['code'],
    homepage: 'https://shopify.dev', icon: 'code-box',
    components: [{ kind: 'mcp', type: 'local', package: '@shopify/dev-mcp' }],
  },
  {
    id: 'chakra-ui', name: 'Chakra UI', descriptionKey: 'integrationsCatalog.entry.chakraUi', publisher: 'Chakra UI', categories: ['design'],
    homepage: 'https://chakra-ui.com', icon: 'palette',
    components: [{ kind: 'mcp', type: 'local', package: '@chakra-ui/react-mcp' }],
  },
  {
    id: 'mui', name: 'MUI', descriptionKey: 'integrationsCatalog.entry.mui', publisher: 'MUI', categories: ['design'],
    homepage: 'https://mui.com', icon: 'layout-column',
    components: [{ kind: 'mcp', type: 'local', package: '@mui/mcp' }],
  },
  {
    id: 'supabase', name: 'Supabase', descriptionKey: 'integrationsCatalog.entry.supabase', publisher: 'Supabase', categories: ['data'],
    homepage: 'https://supabase.com/docs/guides/ai-tools/mcp', icon: 'database-2',
    inputs: [{ id: 'projectRef', labelKey: 'integrationsCatalog.input.projectRef', placeholder: 'abcdefghijklmnopqrst' }],
    components: [{
      kind: 'mcp', type: 'local', package: '@supabase/mcp-server-supabase', options: ['--project-ref={projectRef}'], token: { variable: 'SUPABASE_ACCESS_TOKEN' },
    }],
  },
  {
    id: 'sanity', name: 'Sanity', descriptionKey: 'integrationsCatalog.entry.sanity', publisher: 'Sanity', categories: ['data'],
    homepage: 'https://www.sanity.io', icon: 'file-list-2',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.sanity.io' }],
  },
  {
    id: 'playwright', name: 'Playwright', descriptionKey: 'integrationsCatalog.entry.playwright', publisher: 'Microsoft', categories: ['quality'],
    homepage: 'https://playwright.dev', icon: 'global',
    components: [{ kind: 'mcp', type: 'local', package: '@playwright/mcp' }],
  },
  {
    id: 'sentry', name: 'Sentry', descriptionKey: 'integrationsCatalog.entry.sentry', publisher: 'Sentry', categories: ['quality'],
    homepage: 'https://github.com/getsentry/sentry-mcp', icon: 'bug',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.sentry.dev/mcp' }],
  },
  {
    id: 'chrome-devtools', name: 'Chrome DevTools', descriptionKey: 'integrationsCatalog.entry.chromeDevtools', publisher: 'Google', categories: ['quality'],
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
    id: 'agent-browser', name: 'agent-browser', descriptionKey: 'integrationsCatalog.entry.agentBrowser', publisher: 'Vercel', categories: ['quality'],
    homepage: 'https://github.com/vercel-labs/agent-browser', icon: 'terminal-box',
    components: [{ kind: 'skill', source: 'vercel-labs/agent-browser', subpath: 'skills/agent-browser' }],
  },
  {
    id: 'cloudflare', name: 'Cloudflare', descriptionKey: 'integrationsCatalog.entry.cloudflare', publisher: 'Cloudflare', categories: ['cloud'],
    homepage: 'https://developers.cloudflare.com', icon: 'cloud',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://docs.mcp.cloudflare.com/mcp' }],
  },
  {
    id: 'stripe', name: 'Stripe', descriptionKey: 'integrationsCatalog.entry.stripe', publisher: 'Stripe', categories: ['cloud'],
    homepage: 'https://docs.stripe.com/mcp', icon: 'money-dollar-circle',
    components: [{ kind: 'mcp', type: 'remote', url: 'https://mcp.stripe.com' }],
  },
]
