/*
 * Replays fixed terminal output in terminal viewports, one gallery section per sample. `Recording`
 * is the shared frame: it takes raw text with escape sequences, turns the current theme into a
 * palette and writes the text when the viewport hands over its screen. `Program` adds an input
 * handler to it and prints what comes back, while the other sections drop their input. Four
 * samples are imported as raw text; `characters` is put together here from escape codes.
 */
import { useMemo, useState } from 'react'
import git from '../../terminal/core/recordings/git.txt?raw'
import htop from '../../terminal/core/recordings/htop.txt?raw'
import tmux from '../../terminal/core/recordings/tmux.txt?raw'
import vim from '../../terminal/core/recordings/vim.txt?raw'
import { themeToTerminalPalette } from '../../terminal/viewport/terminal-palette'
import { TerminalViewport } from '../../terminal/viewport/terminal-viewport'
import { useThemeSystem } from '../../theme/theme-system'
import { openExternalLink } from '../../ui/external-link'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Terminal',
  sections: [
    { title: 'What goes to the program', render: Program },
    { title: 'Characters, lines and styles', render: () => <Recording name="characters" text={characters} /> },
    { title: 'git, with scrollback', render: () => <Recording name="git" text={git} /> },
    { title: 'vim', render: () => <Recording name="vim" text={vim} /> },
    { title: 'htop', render: () => <Recording name="htop" text={htop} /> },
    { title: 'tmux', render: () => <Recording name="tmux" text={tmux} /> },
  ],
}

/**
 * Paints sixteen blocks of three spaces through the 256-colour background code `48;5;n`. No block
 * resets its colour, so the `\x1b[0m` after the join in `characters` is needed to stop the last
 * one from running on.
 */
const palette = Array.from({ length: 16 }, (_, index) => `\x1b[48;5;${index}m   `).join('')
/**
 * The grey ramp of the 256-colour palette: index 0 gives 232 and index 23 gives 255.
 */
const greys = Array.from({ length: 24 }, (_, index) => `\x1b[48;5;${232 + index}m  `).join('')
const characters = [
  `${palette}\x1b[0m  ${greys}\x1b[0m`,
  '\x1b[1mbold\x1b[0m \x1b[3mitalic\x1b[0m \x1b[4munderline\x1b[0m \x1b[9mstrike\x1b[0m \x1b[7minverse\x1b[0m \x1b[2mfaint\x1b[0m \x1b[53moverline\x1b[0m',
  'Grüß Gott  Γειά σου  こんにちは  안녕  👩‍💻 🏳️‍🌈  e\u0301  => != --',
  '┌─┬─┐ ╔═╦═╗ ╒═╤═╕ ╓─╥─╖ ┏━┳━┓ ┍━┯━┑ ╭──╮ ▁▂▃▄▅▆▇█ ▏▎▍▌▋▊▉█',
  '│ │ │ ║ ║ ║ │ │ │ ║ ║ ║ ┃ ┃ ┃ │ │ │ │  │ ░▒▓ ▘▝▀▖▌▞▛▗▚▐▜▄▙▟',
  '├─┼─┤ ╠═╬═╣ ╞═╪═╡ ╟─╫─╢ ┣━╋━┫ ┝━┿━┥ ╰──╯ ⠁⠃⠇⡇⣇⣧⣷⣿ ╱╲╳',
  '└─┴─┘ ╚═╩═╝ ╘═╧═╛ ╙─╨─╜ ┗━┻━┛ ┕━┷━┙ ┄┄┅┅┈┈┉┉╌╌╍╍',
].join('\r\n')

const fontFamily = '"JetBrains Mono", monospace'
/**
 * A single constant, so that the default for `onInput` keeps its identity between renders.
 */
const ignore = () => undefined

/** Asks for marked pastes, like every shell, and shows what it gets. */
function Program() {
  // Each callback adds one entry, so the JSON shows how the input was split up as well as what it
  // held, with control characters escaped.
  const [sent, setSent] = useState<string[]>([])
  return (
    <>
      <Recording
        name="program"
        text={'\x1b[?2004hSee https://example.com/a_(b), or the \x1b]8;;https://example.com/manual\x1b\\manual\x1b]8;;\x1b\\.\r\n$ '}
        height={100}
        onInput={(text) => setSent((before) => [...before, text])}
      />
      <output className="font-mono text-meta">{JSON.stringify(sent)}</output>
    </>
  )
}

type RecordingProps = { name: string; text: string; height?: number; onInput?: (text: string) => void }

/** Shows what a program wrote to a terminal of 80 by 24. */
function Recording({ name, text, height = 450, onInput = ignore }: RecordingProps) {
  const { currentTheme } = useThemeSystem()
  // Keeps the same palette object until the theme changes, so a mere rerender hands the viewport
  // no new `theme` prop.
  const theme = useMemo(() => themeToTerminalPalette(currentTheme), [currentTheme])
  return (
    <div className="max-w-full border" style={{ width: 660, height }}>
      <TerminalViewport
        sessionKey={name}
        onScreen={(screen) => screen?.resetAndWrite(text, { cols: 80, rows: 24 })}
        theme={theme}
        monoFont="none"
        fontFamily={fontFamily}
        fontSize={13}
        onInput={onInput}
        onResize={ignore}
        onOpenLink={(link) => void openExternalLink(link)}
      />
    </div>
  )
}
