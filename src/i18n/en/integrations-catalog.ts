/**
 * Texts for browsing integrations, setting them up and removing them. Each integration has two
 * texts under the same last name, a line in entry and a paragraph in details, so a new one needs
 * both. Several install and uninstall texts put {command}, {spec}, {url} or {list} after a line
 * break, which shows only where line breaks are kept; they let people see what will run or go
 * before they agree. Keys ending in Named carry {name} for labels that must make sense alone.
 * connect.failed differs from install.failed: there the setup worked, but the integration can't be
 * reached.
 */
export const integrationsCatalog = {
  'integrationsCatalog.page.title': 'Integrations',
  'integrationsCatalog.page.close': 'Back to the chat',
  'integrationsCatalog.page.all': 'All integrations',
  'integrationsCatalog.page.description':
    'More tools for the agent, from the makers of what you work with. They count in all your projects.',
  'integrationsCatalog.page.serversUnread': 'What is set up already could not be read.',
  'integrationsCatalog.page.browse': 'Browse integrations',
  'integrationsCatalog.search': 'Search integrations',
  'integrationsCatalog.empty.noMatches': 'Nothing found for “{query}”',

  'integrationsCatalog.category.all': 'All',
  'integrationsCatalog.category.featured': 'Featured',
  'integrationsCatalog.category.code': 'Code',
  'integrationsCatalog.category.design': 'Design',
  'integrationsCatalog.category.cloud': 'Cloud',
  'integrationsCatalog.category.data': 'Data',
  'integrationsCatalog.category.quality': 'Quality',

  'integrationsCatalog.entry.context7': 'Documentation and examples of libraries, in the version that you use.',
  'integrationsCatalog.entry.shopifyDev': 'Shopify’s documentation and the schemas of its APIs.',
  'integrationsCatalog.entry.chakraUi': 'Chakra UI’s components, with their properties and examples.',
  'integrationsCatalog.entry.mui': 'Documentation of MUI’s components for React.',
  'integrationsCatalog.entry.supabase': 'Tables, queries, functions and logs of one of your Supabase projects.',
  'integrationsCatalog.entry.sanity': 'Content and schemas of your Sanity projects.',
  'integrationsCatalog.entry.playwright': 'A browser that the agent operates, to try out web pages.',
  'integrationsCatalog.entry.sentry': 'Errors of your applications, with what led to them.',
  'integrationsCatalog.entry.chromeDevtools':
    'Chrome’s tools for developers: the agent looks into a page, measures it and finds out what is wrong.',
  'integrationsCatalog.entry.agentBrowser': 'Teaches the agent a browser for the command line.',
  'integrationsCatalog.entry.cloudflare': 'Cloudflare’s documentation, as it is today.',
  'integrationsCatalog.entry.stripe': 'Customers, payments and products of your Stripe account.',

  'integrationsCatalog.details.context7':
    'Models know a library as it was when they were trained. Here the agent looks up how it is now, and finds code that fits your version.',
  'integrationsCatalog.details.shopifyDev':
    'For apps and themes of shops: the agent searches the documentation and checks its queries against the schemas. It sees no data of a shop.',
  'integrationsCatalog.details.chakraUi':
    'The agent looks up which components there are and what they take, in place of guessing. It also finds the theme’s values.',
  'integrationsCatalog.details.mui':
    'The agent reads the pages of the documentation that belong to your question, and can name them to you.',
  'integrationsCatalog.details.supabase':
    'The agent looks into the database, writes migrations and finds out from the logs what went wrong. It can change data: give it a project for development.',
  'integrationsCatalog.details.sanity':
    'The agent searches, writes and changes documents, and gets to know the schema before. It may do there what your account may do.',
  'integrationsCatalog.details.playwright':
    'The agent opens pages, clicks and types in a browser of its own, and reads what comes of it. So it can try out what it has built.',
  'integrationsCatalog.details.sentry':
    'Ask for an error by its address or its words: the agent reads where it happened and how often, and can look for the cause in your code.',
  'integrationsCatalog.details.chromeDevtools':
    'The agent records how a page loads, reads its console and network, and tries it as people use it. The skills tell it how to look for barriers, slow pictures and leaks.',
  'integrationsCatalog.details.agentBrowser':
    'Instructions for the program “agent-browser”, with which the agent works in web pages from the command line. The program itself has to be installed.',
  'integrationsCatalog.details.cloudflare':
    'The agent searches the documentation of Workers, storage, DNS and all other products. It needs no account, and sees nothing of yours.',
  'integrationsCatalog.details.stripe':
    'The agent searches the documentation, and looks up or creates customers, products, invoices and payment links. It may do there what you allow when you sign in.',

  'integrationsCatalog.action.install': 'Set up',
  'integrationsCatalog.action.installing': 'Setting up…',
  'integrationsCatalog.action.installNamed': 'Set up {name}',
  'integrationsCatalog.action.manage': 'Open in settings',
  'integrationsCatalog.action.manageNamed': 'Open {name} in settings',
  'integrationsCatalog.action.uninstall': 'Remove',
  'integrationsCatalog.action.signIn': 'Sign in',

  'integrationsCatalog.install.question': 'Set up {name}?',
  'integrationsCatalog.install.program':
    'The agent will run this program on the machine of the server, always in its newest version:\n{command}',
  'integrationsCatalog.install.plugin': 'OpenCode will run the code of this package on the machine of the server:\n{spec}',
  'integrationsCatalog.install.extension': 'This extension is fetched, and then asks for what it may do:\n{url}',
  'integrationsCatalog.install.skills': 'The agent will follow these instructions, and run the programs that may come with them:\n{list}',
  'integrationsCatalog.install.success': '{name} is set up',
  'integrationsCatalog.install.needsSignIn': '{name} is set up, and wants you to sign in',
  'integrationsCatalog.install.failed': '{name} could not be set up',
  'integrationsCatalog.connect.failed': '{name} is set up, but can’t be reached',
  'integrationsCatalog.uninstall.question': 'Remove {name}?',
  'integrationsCatalog.uninstall.message': 'This goes, with the token that a server may have in the configuration:\n{list}',
  'integrationsCatalog.uninstall.failed': '{name} could not be removed',

  'integrationsCatalog.status.installed': 'Set up',
  'integrationsCatalog.status.beta': 'Beta',
  'integrationsCatalog.detail.official': 'Official',
  'integrationsCatalog.detail.about': 'About',
  'integrationsCatalog.info.auth': 'Sign-in',
  'integrationsCatalog.auth.none': 'Not needed',
  'integrationsCatalog.auth.token': 'With an access token',
  'integrationsCatalog.auth.optionalToken': 'With an access token, if you like',
  'integrationsCatalog.auth.browser': 'In the browser, once it is set up',
  'integrationsCatalog.status.partly': 'Partly set up',
  'integrationsCatalog.status.taken': 'Name in use',
  'integrationsCatalog.status.takenHint':
    'You have something else of the same name, which stays as it is. To set up what is offered here, remove that first.',
  'integrationsCatalog.input.projectRef': 'Project ID',
  'integrationsCatalog.token.label': 'Access token',
  'integrationsCatalog.token.optional': 'Works without one, too.',
  'integrationsCatalog.token.getToken': 'Get a token',
  'integrationsCatalog.note.local': 'Runs on the machine of the server, which needs Node.js.',
  'integrationsCatalog.note.remote': 'If it wants you to sign in, that comes next.',

  'integrationsCatalog.detail.info': 'Information',
  'integrationsCatalog.detail.dataNote':
    'The agent passes on what it needs for its questions. What becomes of that is up to the developer.',
  'integrationsCatalog.info.developer': 'Developer',
  'integrationsCatalog.info.category': 'Category',
  'integrationsCatalog.info.website': 'Website',
  'integrationsCatalog.info.source': 'Open the source of {name}',
  'integrationsCatalog.group.mcp': 'MCP server',
  'integrationsCatalog.group.skill': 'Skills',
  'integrationsCatalog.group.plugin': 'Plugins',
  'integrationsCatalog.group.extension': 'Extensions',
} as const
