/**
 * Words the choice of the OpenCode program and the restart that makes it read its configuration
 * again. The atWork texts say where the present choice comes from: the demonstration agent, this
 * setting, an address, an administrator's policy or an environment variable. The last two matter
 * for editing, as the choice was then made outside this page. An address typed into the path field
 * gets its own hint, which shows the start command with {address} filled in, because the field
 * takes the path of a program.
 */
export const opencodeProgram = {
  'settings.morvalen.opencodeCli.title': 'OpenCode',
  'settings.morvalen.opencodeCli.field.binaryPath': 'Your own OpenCode',
  'settings.morvalen.opencodeCli.field.binaryPathPlaceholder': 'Path of the program, such as {example}',
  'settings.morvalen.opencodeCli.field.found': 'Use {path}',
  'settings.morvalen.opencodeCli.field.address': 'This is an address. To use it, start Morvalen with OPENCODE_URL={address}',
  'settings.morvalen.opencodeCli.atWork.demonstration':
    'The demonstration agent only plays prepared runs. For real work, install OpenCode 2 or later and name its program here.',
  'settings.morvalen.opencodeCli.atWork.settings': 'Version 2 or later. Leave it empty for the demonstration agent.',
  'settings.morvalen.opencodeCli.atWork.address': 'OpenCode runs by itself. OPENCODE_URL tells Morvalen where.',
  'settings.morvalen.opencodeCli.atWork.policy': 'Your administrator chose it for everybody on this machine.',
  'settings.morvalen.opencodeCli.atWork.environment': 'OPENCODE_BINARY names it. Start Morvalen without that to choose another one here.',
  'settings.morvalen.opencodeCli.loadFailed': 'Could not find out which OpenCode is running.',
  'settings.morvalen.opencodeCli.actions.browse': 'Choose the program',
  'settings.morvalen.opencodeCli.actions.saveAndReload': 'Use it',
  'settings.morvalen.opencodeCli.actions.trying': 'Trying it…',
  'settings.morvalen.opencodeCli.restart.title': 'Restart OpenCode',
  'settings.morvalen.opencodeCli.restart.description': 'It reads its configuration and your variables again.',
} as const
