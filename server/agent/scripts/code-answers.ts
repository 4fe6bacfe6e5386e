/*
 * Plays two answers that put more than prose into a message: fenced code blocks and pictures. The
 * first turns the table of samples into one message without calling a tool. The second needs a
 * fixed order: the program must exist before the shell runs it, and the picture must be drawn
 * before it is read and shown.
 */
import { commands } from './demonstration-commands'
import { provide } from './demonstration-files'
import type { Script } from './script'

/** The same small function in many languages. */
const samples: [language: string, code: string][] = [
  [
    'ts',
    `type Loaf = { flour: number; water: number }

export const hydration = ({ flour, water }: Loaf): number => water / flour`,
  ],
  [
    'tsx',
    `export function Loaf({ name, minutes }: { name: string; minutes: number }) {
  return <li className="loaf">{name}: <b>{minutes}</b> minutes</li>
}`,
  ],
  [
    'python',
    `from dataclasses import dataclass

@dataclass
class Loaf:
    flour: float
    water: float

    def hydration(self) -> float:
        """Water for each gram of flour."""
        return self.water / self.flour`,
  ],
  [
    'rust',
    `struct Loaf { flour: f64, water: f64 }

impl Loaf {
    fn hydration(&self) -> f64 { self.water / self.flour }
}`,
  ],
  [
    'go',
    `type Loaf struct{ Flour, Water float64 }

func (l Loaf) Hydration() float64 { return l.Water / l.Flour }`,
  ],
  [
    'java',
    `record Loaf(double flour, double water) {
    double hydration() { return water / flour; }
}`,
  ],
  [
    'c',
    `double hydration(double flour, double water) {
    return water / flour; /* flour is never 0 */
}`,
  ],
  [
    'ruby',
    `Loaf = Struct.new(:flour, :water) do
  def hydration = water / flour.to_f
end`,
  ],
  [
    'sql',
    `select name, water / flour as hydration
from loaves
where flour > 0
order by hydration desc;`,
  ],
  [
    'css',
    `.loaf:hover {
  color: var(--crust);
  transform: translateY(-1px);
}`,
  ],
  [
    'html',
    `<article class="loaf" data-minutes="45">
  <h2>Rye loaf</h2>
</article>`,
  ],
  ['json', `{ "name": "Rye loaf", "flour": 500, "water": 350, "organic": true }`],
  [
    'yaml',
    `loaf:
  name: Rye loaf
  flour: 500 # grams`,
  ],
  [
    'sh',
    `for loaf in loaves/*.json; do
  echo "$loaf: $(jq .minutes "$loaf")"
done`,
  ],
  [
    'diff',
    `-  minutes: 40
+  minutes: 45`,
  ],
  ['', 'A block without a language stays as it is.'],
]

/**
 * The first script relies on the order and shape of the samples: exactly one entry has no
 * language, and it is the one that the count leaves out.
 */
export const codeScripts: Script[] = [
  {
    name: 'code',
    title: 'Writes code in many languages',
    // With 16 samples the sentence says 15 languages. The empty language gives a fence with
    // nothing after the backticks. A sample must not hold three backticks itself, or its block
    // would end early.
    play: (turn) =>
      turn.say(
        `How much water for each gram of flour, in ${samples.length - 1} languages:\n\n${samples
          .map(([language, code]) => `\`\`\`${language}\n${code}\n\`\`\``)
          .join('\n\n')}`,
      ),
  },
  {
    name: 'images',
    title: 'Draws a picture, looks at it and shows it',
    async play(turn) {
      // The drawing program writes hills.png into the folder above its own, which is
      // morvalen-demo, and that is the path read and shown below.
      await provide(turn, 'morvalen-demo/programs/picture.mjs')
      await turn.call('shell', { command: commands.picture, description: 'Draw the picture' })
      const picture = await turn.call('read', { path: 'morvalen-demo/hills.png' })
      // When the picture cannot be read, the text of the failed call becomes the answer and the
      // script ends here, so the message never speaks of hills that nobody could load.
      if (!picture.ok) return turn.say(picture.text)
      // Joining with an empty line makes each entry a paragraph of its own. The second picture
      // names a file that the drawing program does not write, which shows how a missing image
      // looks.
      await turn.say(
        [
          'Hills at noon:',
          '![Green hills below a pale sky](morvalen-demo/hills.png)',
          'And a picture that is not there: ![missing](morvalen-demo/no-such-picture.png)',
        ].join('\n\n'),
      )
    },
  },
]
