import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'

// Writes down what tmux makes of the recorded programs that the tests show in our terminal. To be run by hand, after a
// recording was added: `node scripts/tmux-screens.mjs`. A recording is all that a program wrote to a terminal of 80 by 24.

const folder = join(import.meta.dirname, '../src/terminal/core/recordings')

/** Also half way, where full-screen programs are still at work. */
function checkpoints(text) {
  const middle = text.indexOf('\x1b', text.length / 2)
  return [middle, text.length].filter((end) => end > 0)
}

async function readScreen(text) {
  const room = mkdtempSync(join(tmpdir(), 'tmux-'))
  const path = (name) => join(room, name)
  writeFileSync(path('output'), text)
  writeFileSync(path('settings'), 'set -g history-limit 10000\nset -g status off\n')
  const env = { ...process.env, LANG: 'C.UTF-8', TMUX: '' }
  const tmux = (...call) => execFileSync('tmux', ['-u', '-S', path('socket'), '-f', path('settings'), ...call], { encoding: 'utf8', env })
  const rows = (...range) =>
    tmux('capture-pane', '-p', ...range)
      .split('\n')
      .map((row) => row.trimEnd())
  tmux('new-session', '-d', '-x', '80', '-y', '24', `stty raw -echo; cat ${path('output')}; touch ${path('done')}; sleep 60`)
  try {
    while (!existsSync(path('done'))) await pause(20)
    await pause(200)
    const [x, y, isVisible, history] = tmux('display-message', '-p', '#{cursor_x} #{cursor_y} #{cursor_flag} #{history_size}')
      .split(' ')
      .map(Number)
    const scrollback = history > 0 ? rows('-S', '-', '-E', '-1').slice(0, history) : []
    return { cursor: [x, y], isCursorVisible: isVisible === 1, scrollback, screen: rows().slice(0, 24) }
  } finally {
    tmux('kill-server')
    rmSync(room, { recursive: true })
  }
}

const screens = []
for (const name of readdirSync(folder).filter((file) => file.endsWith('.txt'))) {
  const text = readFileSync(join(folder, name), 'utf8')
  for (const end of checkpoints(text)) screens.push({ name, end, ...(await readScreen(text.slice(0, end))) })
}
writeFileSync(join(folder, 'screens.json'), `${JSON.stringify(screens, null, 1)}\n`)
