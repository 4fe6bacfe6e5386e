/*
 * Holds long texts that exercise a Markdown renderer and turns each into a script that says it.
 * Code blocks are written with tildes in the constants and get their backticks only when a script
 * is played. Most scripts come from one small factory, because they say a single text and do
 * nothing else. The Markdown guide is written out by hand, since it thinks twice before it
 * answers.
 */
import type { Script } from './script'

// Three tildes stand for three backticks, which would have to be escaped here.

const markdown = `# Baking bread at home

A short guide that uses *every* construct of **Markdown** there is, some of them ***together***, some ~~crossed out~~. Inline code such as \`bake({ minutes: 45 })\` belongs to it.

## What is needed

- 500 g of flour
- 350 g of water
  - lukewarm, not hot
  - in two steps:
    1. measured first
    2. then poured
- 10 g of salt

1. Mix flour and water.
2. Wait for half an hour.

   A paragraph inside a list keeps its place.
3. Add the salt.

- [x] Flour is there
- [ ] Salt is missing
- [ ] Ask for the oven's manual

### Time and temperature

| Step | Minutes | Degrees |
|:-----|:-------:|--------:|
| Preheat | 30 | 250 |
| Bake with steam | 20 | 250 |
| Bake without | 25 | 220 |

> Bread is ready when it sounds hollow.
>
> > That is what every book says.
>
> - It is also 96 °C inside.

#### Where to go on

See [the guide](https://example.com/bread "A page about bread"), <https://example.com/plain-address>, https://example.com/bare-address or [a reference][oven]. Files are named like \`morvalen-demo/recipes/scale.mjs:3\`.

[oven]: https://example.com/oven

##### Small print

A line that ends with two blanks  
breaks here. Characters such as \\*these\\* are escaped, and &copy; &amp; &mdash; are entities.

###### Smallest heading

---

~~~js
// Code keeps its colours and its blanks.
const loaves = recipes.filter((recipe) => recipe.minutes < 60)
~~~

    Indented code is code too.

<details>
<summary>More about flour</summary>

The number on the bag tells how much of the grain is left in it.

</details>

An emoji or two: 🍞 👩‍🍳.
`

/**
 * The wide table has 13 columns, and its separator row needs the same number of cells, or the rows
 * are not taken as a table. Total is the sum of its row, 2,505 for January, and is typed by hand,
 * so a changed amount needs a new total.
 */
const tables = `Three tables: a plain one, a wide one, and one with much in its cells.

| Bread | Flour | Minutes |
|---|---|---:|
| Baguette | wheat | 25 |
| Rye loaf | rye | 60 |
| Flatbread | spelt | 8 |

| Month | Wheat | Rye | Spelt | Oats | Barley | Maize | Rice | Buckwheat | Millet | Quinoa | Amaranth | Total |
|---|--:|--:|--:|--:|--:|--:|--:|--:|--:|--:|--:|--:|
| January | 1,204 | 310 | 88 | 120 | 64 | 230 | 410 | 35 | 22 | 18 | 4 | 2,505 |
| February | 1,180 | 298 | 91 | 131 | 70 | 221 | 395 | 31 | 20 | 17 | 6 | 2,460 |
| March | 1,322 | 305 | 97 | 140 | 72 | 244 | 421 | 40 | 25 | 21 | 5 | 2,692 |

| Question | Answer |
|---|---|
| Why does dough rise? | Yeast eats sugar and gives off gas. The **gluten** holds it, as long as the dough was kneaded \`8\` to \`10\` minutes. |
| Why is the crust brown? | [Sugar and protein](https://example.com/browning) react above 140 °C. |
| An empty cell | |
`

/**
 * String.raw keeps the backslashes as they are typed. In a normal template the start of \frac
 * would become a form feed and that of \times a tab, and the double backslash that ends a row
 * would shrink to one. A dollar sign directly before an opening brace would still start a
 * placeholder, so the formulas must avoid that pair.
 */
const formulas = String.raw`Inline formulas stand in a line: the area of a loaf pan is $A = l \cdot w$, and the dough grows by a factor of $2^{t/40}$ in $t$ minutes.

Others get a line of their own:

$$
\int_0^{\infty} e^{-x^2}\,dx = \frac{\sqrt{\pi}}{2}
$$

$$
\begin{aligned}
\text{water} &= 0.7 \times \text{flour} \\
\text{salt} &= 0.02 \times \text{flour}
\end{aligned}
$$

A matrix: $\begin{pmatrix} 1 & 0 \\ 0 & 1 \end{pmatrix}$. A formula with a mistake: $\frac{1}{$. Prices such as $5 and $10 are not formulas.
`

/**
 * Four complete diagrams of different kinds come first, then one that breaks off after an arrow.
 * That last one is meant to stay broken, and its closing fence keeps the damage inside its own
 * block.
 */
const diagrams = `A flow chart:

~~~mermaid
flowchart LR
  A[Mix] --> B{Smooth?}
  B -->|yes| C[Let it rise]
  B -->|no| D[Knead]
  D --> B
  C --> E[Bake]
~~~

A sequence:

~~~mermaid
sequenceDiagram
  participant B as Baker
  participant O as Oven
  B->>O: Set 250 degrees
  O-->>B: Ready
  B->>O: Put the loaf in
  O-->>B: 45 minutes later
~~~

States and classes:

~~~mermaid
stateDiagram-v2
  [*] --> Cold
  Cold --> Heating: switched on
  Heating --> Hot
  Hot --> Cold: switched off
  Hot --> [*]
~~~

~~~mermaid
classDiagram
  class Recipe {
    +String name
    +Number servings
    +scale(servings) Recipe
  }
  class Ingredient {
    +String name
    +Number amount
  }
  Recipe "1" --> "many" Ingredient
~~~

One that cannot be drawn, because it is not finished:

~~~mermaid
flowchart TD
  A[Start --> 
~~~
`

/**
 * The letters are stored in reading order, and the display has to arrange them. Paragraphs begin
 * in Arabic, Hebrew or English, so the base direction changes from block to block, and the file
 * path runs from left to right inside an Arabic sentence.
 */
const rightToLeft = `كل صباح يخبز الخبّاز ثلاثين رغيفًا. يقرأ الوصفة من الملف \`morvalen-demo/recipes/scale.mjs\` ثم يزن الدقيق والماء والملح.

- الدقيق: 500 غرام
- الماء: 350 غرامًا
- الملح: 10 غرامات

בכל בוקר האופה אופה שלושים כיכרות לחם. הוא קורא את המתכון ואז שוקל את הקמח, המים והמלח.

1. לערבב קמח ומים
2. לחכות חצי שעה
3. להוסיף מלח

A sentence in English may hold words such as שלום and سلام in its middle, and goes on from left to right afterwards.

| الخطوة | الدقائق |
|---|---|
| الخلط | 10 |
| الخَبز | 45 |
`

/**
 * Nine letters repeated 60 times make 540 characters with no place to break. The inline code
 * further down takes the first 200 of them, which is 22 whole repeats and the letters "so".
 */
const longWord = 'sourdough'.repeat(60)
const longLines = `One paragraph without a break, as logs and generated texts have them: ${'The dough rests, the oven warms up, and nobody is in a hurry. '.repeat(60)}

A word without an end: ${longWord}

An address: https://example.com/recipes?search=${Array.from({ length: 60 }, (_, index) => `ingredient${index}`).join('%20')}

~~~js
const ingredients = [${Array.from({ length: 150 }, (_, index) => `{ name: 'ingredient ${index}', amount: ${index * 10} }`).join(', ')}]
~~~

Inline: \`${longWord.slice(0, 200)}\`
`

/**
 * Changes each run of three tildes, so "~~~js" becomes a fence for js. The two tildes around
 * crossed-out words are too short to match. Three tildes can therefore not appear in a text for
 * any other purpose.
 */
function withFences(text: string): string {
  return text.replaceAll('~~~', '```')
}

/**
 * Makes a script that says one text and calls no tool. The fences are put in when the script is
 * played, so callers pass the constant with its tildes.
 */
function answer(name: string, title: string, text: string): Script {
  return { name, title, play: (turn) => turn.say(withFences(text)) }
}

export const answerScripts: Script[] = [
  {
    name: 'markdown',
    title: 'Writes a long answer with every construct of Markdown',
    async play(turn) {
      await turn.think('**What to cover**\n\nA guide needs lists, a table, quotes and code. I will go from the ingredients to the oven.')
      await turn.think('**Order**\n\nHeadings from large to small, so that each level occurs once.')
      // The guide has a line that ends in two blanks, which Markdown reads as a line break. An
      // editor that trims line ends would quietly remove that case from the answer.
      await turn.say(withFences(markdown))
    },
  },
  answer('tables', 'Writes tables: plain, wide, full', tables),
  answer('formulas', 'Writes formulas', formulas),
  answer('diagrams', 'Draws diagrams', diagrams),
  answer('right-to-left', 'Writes Arabic and Hebrew, mixed with English', rightToLeft),
  answer('long-lines', 'Writes very long lines, words and addresses', longLines),
]
