import { expect, test } from 'vitest'
import { readArguments } from './command-line'

test.each([
  ['npx -y tide --name "North Sea"', ['npx', '-y', 'tide', '--name', 'North Sea']],
  ['npx\n -y\n\ntide', ['npx', '-y', 'tide']],
  ['node\nMy Files/server.js', ['node', 'My Files/server.js']],
  ['/usr/bin/node /srv/tide.js', ['/usr/bin/node', '/srv/tide.js']],
  ['C:\\node\\node.exe C:\\tide\\server.js', ['C:\\node\\node.exe', 'C:\\tide\\server.js']],
  ['~/bin/tide --port 3', ['~/bin/tide', '--port', '3']],
  ['/opt/homebrew/bin/uvx tide', ['/opt/homebrew/bin/uvx', 'tide']],
  ['/opt/homebrew/bin/npx @sea/tide', ['/opt/homebrew/bin/npx', '@sea/tide']],
  ['/usr/bin/node ./dist/tide.js', ['/usr/bin/node', './dist/tide.js']],
  ['/usr/bin/python3 src/tide.py', ['/usr/bin/python3', 'src/tide.py']],
  ['/usr/local/bin/docker run tide', ['/usr/local/bin/docker', 'run', 'tide']],
  ['/Applications/Tide Desk.app/Contents/MacOS/Tide Desk', ['/Applications/Tide Desk.app/Contents/MacOS/Tide Desk']],
  ['/Applications/My Tools/server', ['/Applications/My Tools/server']],
  ['/Applications/My\\ Tools/server', ['/Applications/My Tools/server']],
  ['"C:\\My Tools\\server.exe"', ['C:\\My Tools\\server.exe']],
  ['C:\\My Tools\\Tide Server.exe', ['C:\\My Tools\\Tide Server.exe']],
])('%j is a program with its arguments', (typed, words) => {
  expect(readArguments(typed)).toEqual(words)
})
