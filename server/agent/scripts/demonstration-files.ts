/*
 * Keeps the starting text of the demonstration files and brings a working folder into a known
 * state before a script plays. One function restores files from the table, the other deletes files
 * that should not be there yet. Both first look at the disk themselves and then make the change
 * through a tool call of the turn, so nothing is called when nothing has to change. Paths are
 * relative: they are joined to the directory of the run for the look at the disk, and handed to
 * the tools as they are.
 */
import { existsSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { required, type Turn } from '../runs/turn'

/** The files that scripts work with, as they are at the beginning. */
export const files = {
  'morvalen-demo/programs/lines.mjs': `// Prints as many lines as it is told to, 10,000 if it is not.
const count = Number(process.argv[2] ?? 10_000)
for (let line = 1; line <= count; line++) console.log(\`\${String(line).padStart(5)}  checked item \${(line * 7919) % 99_991}\`)
`,
  'morvalen-demo/programs/countdown.mjs': `// Counts down, one line a second. A quick model makes the seconds shorter.
import { setTimeout as wait } from 'node:timers/promises'

const second = 1000 * Number(process.env.MORVALEN_DEMO_WAITS ?? 1)
for (let left = 15; left > 0; left--) {
  console.log(\`\${left} to go\`)
  await wait(second)
}
console.log('Done')
`,
  'morvalen-demo/programs/stuck.mjs': `// Waits a minute for something that never comes.
console.log('Waiting for the oven')
setTimeout(() => {}, 60_000)
`,
  'morvalen-demo/programs/progress.mjs': `// Writes for a terminal: a bar that overwrites itself, colours, and lines of all kinds.
import { setTimeout as wait } from 'node:timers/promises'

for (let done = 0; done <= 20; done++) {
  process.stdout.write(\`\\r[\${'#'.repeat(done).padEnd(20)}] \${done * 5}%\`)
  await wait(100 * Number(process.env.MORVALEN_DEMO_WAITS ?? 1))
}
console.log('\\n\\x1b[32mKneaded\\x1b[0m')
console.log('العجين جاهز للخبز.')
console.log('0123456789abcdef'.repeat(25))
`,
  'morvalen-demo/programs/crash.mjs': `// Reads a setting that nobody has written.
const settings = JSON.parse('{ "port": 4780 }')
console.log('Starting ...')
console.log(\`Listening on \${settings.host.name}:\${settings.port}\`)
`,
  'morvalen-demo/programs/picture.mjs': `// Draws a small picture and writes it as a PNG file.
import { writeFileSync } from 'node:fs'
import { crc32, deflateSync } from 'node:zlib'

const [width, height] = [320, 180]
const rows = Buffer.alloc((width * 3 + 1) * height)
for (let y = 0; y < height; y++) {
  for (let x = 0; x < width; x++) {
    const isHill = y > 120 + 25 * Math.sin(x / 40)
    const isSun = Math.hypot(x - 230, y - 60) < 24
    const colour = isHill ? [74, 103, 85] : isSun ? [244, 190, 108] : [218 - y / 4, 226 - y / 6, 232]
    rows.set(colour, y * (width * 3 + 1) + 1 + x * 3)
  }
}

const chunk = (name, data) => {
  const body = Buffer.concat([Buffer.from(name), data])
  const frame = Buffer.alloc(8)
  frame.writeUInt32BE(data.length)
  frame.writeUInt32BE(crc32(body), 4)
  return Buffer.concat([frame.subarray(0, 4), body, frame.subarray(4)])
}
const size = Buffer.alloc(13)
size.writeUInt32BE(width)
size.writeUInt32BE(height, 4)
size.set([8, 2], 8)
const signature = Buffer.from([137, 80, 78, 71, 13, 10, 26, 10])
const image = [signature, chunk('IHDR', size), chunk('IDAT', deflateSync(rows)), chunk('IEND', Buffer.alloc(0))]
writeFileSync(new URL('../hills.png', import.meta.url), Buffer.concat(image))
console.log('Wrote morvalen-demo/hills.png')
`,
  'morvalen-demo/recipes/scale.mjs': `/** Scales a recipe to another number of servings. */
export function scale(recipe, servings) {
  const factor = servings / recipe.servings
  return recipe.ingredients.map(({ name, amount, unit }) => ({ name, amount: amount * factor, unit }))
}
`,
  'morvalen-demo/recipes/scale.test.mjs': `import assert from 'node:assert/strict'
import { test } from 'node:test'
import { scale } from './scale.mjs'

const bread = {
  servings: 10,
  ingredients: [{ name: 'flour', amount: 500, unit: 'g' }, { name: 'oil', amount: 0.1, unit: 'l' }],
}

test('keeps the names and units', () => {
  assert.deepEqual(scale(bread, 10), bread.ingredients)
})

test('gives amounts that can be measured', () => {
  assert.deepEqual(scale(bread, 30).map((ingredient) => ingredient.amount), [1500, 0.3])
})
`,
  'morvalen-demo/recipes/settings.json': `{
  "language": "en",
  "units": "metric",
  "decimals": 2
}
`,
  'morvalen-demo/notes/monday.md': `# Monday

- Bread: a little more salt
- Ask for the oven's manual
`,
  'morvalen-demo/notes/old-plan.md': `# Plan

This plan is a year old.
`,
} as const

/**
 * Limits provide to paths that have a text in the table, so a misspelt path is a type error and
 * not a file filled with undefined.
 */
type DemonstrationFile = keyof typeof files

/** Writes those files that are missing or were changed, one call each, so that a script always begins with the same ones. */
export async function provide(turn: Turn, ...paths: DemonstrationFile[]): Promise<void> {
  // Works through the paths one after the other, in the order given, and waits for each write
  // before it looks at the next file.
  for (const path of paths) {
    // A file that cannot be read counts as null. Null never equals a text from the table, so a
    // missing file takes the same way as a changed one and is written.
    const current = await readFile(join(turn.run.directory, path), 'utf8').catch(() => null)
    // Compares the whole text, so a single different character leads to a new write, while an
    // untouched file causes no call. After the day script, for example, scale.mjs holds Math.round
    // and is put back to the version without it.
    if (current !== files[path]) required(await turn.call('write', { path, content: files[path] }))
  }
}

/** Deletes what an earlier run of a script has left where the next one wants to put something. */
export async function removeLeftovers(turn: Turn, ...paths: string[]): Promise<void> {
  // Takes any path, not only those in the table, since leftovers are often files that a script
  // made itself. Only those that exist are kept, so the patch never asks to delete a file that is
  // already gone.
  const present = paths.filter((path) => existsSync(join(turn.run.directory, path)))
  // Without this, a clean folder would lead to a patch with a beginning and an end but no section
  // between them.
  if (present.length === 0) return
  const sections = present.map((path) => `*** Delete File: ${path}`)
  // All deletions go into one call. For two files the patch has four lines: the beginning, one
  // Delete File line for each, and the end.
  required(await turn.call('patch', { patchText: ['*** Begin Patch', ...sections, '*** End Patch'].join('\n') }))
}
