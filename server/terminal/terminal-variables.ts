import type { CreateTerminal } from '../../src/contract/terminal'
import { outerVariables } from '../processes/outer-variables'

/** These variables describe the terminal in which this server was started. Programs would take ours for that one. */
const otherTerminal =
  /^(TERM_.*|TERMCAP|COLUMNS|LINES|TMUX.*|STY|WINDOW|WINDOWID|VTE_VERSION|WT_.*|(KITTY|WEZTERM|ALACRITTY|ITERM|GHOSTTY|KONSOLE|VSCODE)_.*)$/

export function terminalVariables(
  own: Readonly<Record<string, string>>,
  background: CreateTerminal['background'],
): Record<string, string | undefined> {
  const outer = Object.fromEntries(Object.entries(outerVariables()).filter(([name]) => !otherTerminal.test(name)))
  const hasLanguage = Boolean(outer.LC_ALL || outer.LC_CTYPE || outer.LANG)
  return {
    // A server that was started without a language would have programs print question marks.
    ...(!hasLanguage && { LC_CTYPE: process.platform === 'darwin' ? 'UTF-8' : 'C.UTF-8' }),
    ...outer,
    ...own,
    TERM: 'xterm-256color',
    COLORTERM: 'truecolor',
    COLORFGBG: background === 'light' ? '0;15' : '15;0',
  }
}
