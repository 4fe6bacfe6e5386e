export const layout = {
  'layout.mainTab.terminal': 'Terminal',
  'layout.rightSidebar.git': 'Git',
  'layout.view.loadFailed': 'This part of Morvalen could not be loaded.',
  'layout.view.tryAgain': 'Try again',

  'layout.start.title': 'Morvalen is ready',
  'layout.start.connecting': 'Connecting',
  'layout.start.server': 'Server',
  'layout.start.agent': 'Agent',
  'layout.start.agentMissing': 'Not running',
  'layout.start.demonstrationAgent': 'Demonstration agent',
  'layout.start.demonstrationNote': 'It plays prepared runs. Start the server with OPENCODE_URL to work with your own OpenCode.',
  'layout.start.projects': 'Projects',
  'layout.start.noProjects': 'This server has no projects yet.',
} as const
