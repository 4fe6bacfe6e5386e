/*
 * The answers of `generateText` follow from the prompt by fixed rules, so these tests compare
 * exact output. They cover prompts that describe a JSON shape, where each field is filled by its
 * kind and key, and prompts that want plain text.
 */
import { expect, test } from 'vitest'
import { generateText } from './generate-text'

// Only `src/a.ts` has a diff from /dev/null, so it alone counts as new. As not all three files are
// new, the subject says "Update", and `src` is the one folder they share.
test('writes a commit message in the form it is asked for', () => {
  const prompt = `Return only JSON: {"subject": string, "highlights": string[]}
Selected files:
- src/a.ts
- src/deep/b.ts
- src/c.ts

Diffs of the selected files:
--- /dev/null
+++ b/src/a.ts
@@ -0,0 +1 @@
+{ "subject": 1 }`
  expect(JSON.parse(generateText(prompt))).toEqual({
    subject: 'Update 3 files in src',
    highlights: ['Add src/a.ts', 'Change src/deep/b.ts', 'Change src/c.ts'],
  })
})

// The text after the last heading line is the material. `sure` is read as a boolean from its
// sample value `true`, yet a boolean is filled with false.
test('follows nested forms and remarks in them', () => {
  const prompt = `Answer as JSON:
{
  "state": "single" | "ambiguous",
  "readings": [{ "label": "short name", "prompt": "the prompt" }], // one or two
  "sure": true
}
New prompt the user just sent:
make the tests quicker. They take ages.`
  expect(JSON.parse(generateText(prompt))).toEqual({
    state: 'single',
    readings: [{ label: 'Make the tests quicker', prompt: 'make the tests quicker. They take ages.' }],
    sure: false,
  })
})

// The last bracketed word that is among the options wins, so "[other]" is passed over. With none,
// the first option is taken.
test('chooses what the text names in brackets', () => {
  const ask = (text: string) => generateText(`Answer as JSON: {"verdict": "done" | "continue" | "stuck"}\nThe goal:\n${text}`)
  expect(['Bake', 'Bake [stuck]', 'Bake [other] [stuck] [continue]'].map((text) => JSON.parse(ask(text)).verdict)).toEqual([
    'done',
    'stuck',
    'continue',
  ])
})

// A failure counts as "stuck" chosen up front, and the note comes from what follows the last
// "Agent: ".
test('judges work by what came of it', () => {
  const judge = (work: string) =>
    JSON.parse(
      generateText(`Answer as JSON: {"verdict": "done" | "stuck", "note": string}\nThe end of the conversation:\nPerson: Go\n${work}`),
    )
  expect(judge('Agent: [glob: completed] {} → a.md\nAgent: There is one file.')).toEqual({ verdict: 'done', note: 'There is one file.' })
  expect(judge('Agent: You wrote:\n\n> Go\n\nI cannot answer that: no model.')).toEqual({
    verdict: 'stuck',
    note: 'I cannot answer that: no model.',
  })
  expect(judge('Agent: [read: error] {} → Missing\nAgent: It is missing.').verdict).toBe('stuck')
  expect(judge('Agent: The command ended with exit code 1.').verdict).toBe('stuck')
})

// The word "title" in the first prompt asks for a headline. The second gets a summary, with its
// Markdown marks removed.
test('takes plain text from what the prompt is about', () => {
  expect(generateText('Write a short title for this conversation.\nThe request:\nExplain the parser. In short.')).toBe('Explain the parser')
  expect(generateText('Sum it up.\nThe reply:\nRounded.\n\n- **Cause:** `scale` did not')).toBe('Rounded. Cause: scale did not')
})

test('recaps an answer in one sentence', () => {
  const ask = (text: string) => JSON.parse(generateText(`Answer as JSON: {"recap": string}\nThe reply:\n${text}`)).recap
  // A sentence ends only where white space follows the mark, so the dot in `scale.mjs` does not
  // cut it.
  expect(ask('- `scale.mjs`, line 3: `factor` is called `ratio` now. It was short.')).toBe('scale.mjs, line 3: factor is called ratio now.')
  // Quoted lines are dropped, and so are lines ending in a colon.
  expect(ask('You wrote:\n\n> Fix the tests.\n\nI cannot answer that. I try, though.\n\nSome things:')).toBe('I cannot answer that.')
})
