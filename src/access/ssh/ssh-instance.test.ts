/*
 * Checks how records of SSH machines are read and saved, and how error texts are sorted. The
 * reading tests go through `parse`, which supplies the two required texts, so each case names just
 * what it varies. The saving tests lay a change over such a parsed instance and look at what
 * normalizing makes of it.
 */
import { expect, test } from 'vitest'
import {
  classifySshError,
  normalizeSshInstanceForSave,
  parseSshPortForward,
  parseSshRemoteInstance,
  type SshRemoteInstance,
} from './ssh-instance'

/**
 * The command is given in snake case here, so each use also exercises the second spelling that the
 * reader looks for. The `!` holds as long as `more` does not blank the id or the command.
 */
const parse = (more: object) => parseSshRemoteInstance({ id: 'a', ssh_command: 'ssh home', ...more })!

test('an instance is read as any version of the shell writes it', () => {
  expect(
    parse({ remote_morvalen: { mode: 'EXTERNAL', preferred_port: 4780, bind_host: 'localhost' }, localForward: { bindHost: 'localhost' } }),
  ).toMatchObject({
    sshCommand: 'ssh home',
    connectionTimeoutSec: 60,
    remoteMorvalen: { mode: 'external', preferredPort: 4780, bindHost: '127.0.0.1', keepRunning: true, installMethod: 'auto' },
    localForward: { bindHost: 'localhost' },
    portForwards: [],
  })
  // A preferred port of 0 counts as none, while the 0 of a port forward survives reading and is
  // raised to 1 on saving. The second forward has no id and drops out of the list.
  expect(parse({ remoteMorvalen: { preferredPort: 0 }, portForwards: [{ id: 'f', localPort: 0 }, { type: 'local' }] })).toMatchObject({
    remoteMorvalen: expect.not.objectContaining({ preferredPort: 0 }),
    portForwards: [{ id: 'f', type: 'local', localPort: 0, enabled: true }],
  })
  // Without a command there is nothing to connect with, so the whole record is refused.
  expect(parseSshRemoteInstance({ id: 'a' })).toBe(null)
})

// A patience of 0 becomes the default of 60 and not the least value of 5, because 0 is replaced
// before the limits apply.
test.each<[string, Partial<SshRemoteInstance>, object]>([
  ['too short a patience', { connectionTimeoutSec: 1 }, { connectionTimeoutSec: 5 }],
  ['too long a patience', { connectionTimeoutSec: 600 }, { connectionTimeoutSec: 240 }],
  ['no patience', { connectionTimeoutSec: 0 }, { connectionTimeoutSec: 60 }],
  ['a name of blanks', { nickname: '  ' }, expect.not.objectContaining({ nickname: '  ' })],
  [
    'ports that do not exist',
    { portForwards: [{ ...parseSshPortForward({ id: 'f' })!, localPort: 0, remotePort: 70_000 }] },
    { portForwards: [{ localPort: 1, remotePort: 65_535, localHost: '127.0.0.1' }] },
  ],
])('what is saved has no %s', (_, change, saved) => {
  expect(normalizeSshInstanceForSave({ ...parse({}), ...change })).toMatchObject(saved)
})

// The first three texts contain capitals and match only because the text is put in lower case
// before the patterns are tried.
test.each([
  ['The server requires a UI password', 'uiPassword'],
  ['listen EADDRINUSE 127.0.0.1:4780', 'localPort'],
  ['Neither bun nor npm was found', 'noRuntime'],
  ['Permission denied', null],
  [undefined, null],
])('%s: %s', (text, kind) => expect(classifySshError(text)).toBe(kind))
