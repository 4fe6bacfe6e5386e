/**
 * Asks for trust before commands from a project's shared setup run. The description names the file
 * through {path} and says who controls it, since trusting the file means trusting whoever can edit
 * it.
 */
export const projects = {
  'projects.sharedTrust.title': 'Trust the shared setup of this project?',
  'projects.sharedTrust.description':
    'It comes from {path} and runs commands on this machine. Anyone who can change that file decides what runs.',
  'projects.sharedTrust.setupCommands': 'Setup commands',
  'projects.sharedTrust.actions': 'Actions',
  'projects.sharedTrust.skip': 'Not now',
  'projects.sharedTrust.trust': 'Trust',
  'projects.toast.notSaved': 'The change to your projects could not be saved',
} as const
