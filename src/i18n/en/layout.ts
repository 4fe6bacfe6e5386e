export const layout = {
  'layout.mainTab.terminal': 'Terminal',
  'layout.rightSidebar.git': 'Git',
  'layout.view.loadFailed': 'This part of Morvalen could not be loaded.',
  'layout.view.tryAgain': 'Try again',

  'layout.start.chooseProject': 'Where shall we work?',
  'layout.start.ready': 'Morvalen is ready',
  'layout.start.noProjects': 'This server has no projects yet.',
  'layout.start.connected': 'Connected to {server}',
  'layout.start.agent': 'OpenCode {version}',
  'layout.start.demonstrationAgent': 'Demonstration agent {version}',
  'layout.start.demonstrationNote': 'It plays prepared runs. Start the server with OPENCODE_URL to work with your own OpenCode.',
} as const
