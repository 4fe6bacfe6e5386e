/*
 * Shows how code is drawn: samples in several languages, a line too long for its box, terminal
 * output with colour codes, and a patch. The first three go through CodeBlock, which is told the
 * language by name, and the patch goes to PlainDiffBlock. The samples are constant text, and the
 * one thing that changes is whether the long line wraps.
 */
import { useState } from 'react'
import { CodeBlock } from '../../markdown/code/code-block'
import { PlainDiffBlock } from '../../markdown/code/plain-diff-block'
import { Button } from '../../ui/button'
import type { GalleryPage } from './gallery-page'

export const page: GalleryPage = {
  title: 'Code',
  sections: [
    { title: 'Languages', render: Languages },
    { title: 'Long lines', render: LongLines },
    { title: 'What a terminal writes', render: TerminalOutput },
    { title: 'A patch', render: Patch },
  ],
}

/**
 * The language also serves as the React key, so it may appear once only. In the first sample,
 * backticks and the dollar signs before braces are escaped: otherwise they would end the template
 * or be filled in while this module loads.
 */
const samples: [language: string, code: string][] = [
  [
    'TypeScript',
    `// Tries again, each time after twice as long.
export async function retry<Value>(run: () => Promise<Value>, times = 3): Promise<Value> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await run()
    } catch (error) {
      if (attempt === times) throw new Error(\`Gave up after \${times} attempts\`, { cause: error })
      await wait(100 * 2 ** attempt)
    }
  }
}`,
  ],
  [
    'python',
    `@dataclass(frozen=True)
class Upload:
    """A file on its way to the server."""
    name: str
    size: int = 0

    def share(self, sent: int) -> str:
        return f"{self.name}: {sent / max(self.size, 1):.0%}"`,
  ],
  ['sh', 'git log --oneline -5 | while read -r hash text; do\n  echo "$hash: ${text:0:40}"\ndone'],
  ['json', '{ "name": "upload", "retries": 3, "regions": ["eu-1", null], "public": false }'],
  ['html', '<form action="/login"><!-- The name comes first --><input name="user" required></form>'],
  ['css', '.card > p:first-child {\n  color: var(--surface-foreground);\n  margin: 0 auto 1.5rem;\n}'],
]

function Languages() {
  return samples.map(([language, code]) => (
    <CodeBlock key={language} language={language} code={code} className="rounded-lg border border-border p-3" />
  ))
}

function LongLines() {
  const [isWrapped, setWrapped] = useState(false)
  // Joins 40 names, from 'file-0.ts' to 'file-39.ts', into one line without a break, so that
  // wrapping makes a visible difference.
  const code = `const names = [${Array.from({ length: 40 }, (_, index) => `'file-${index}.ts'`).join(', ')}]`
  return (
    <>
      <Button variant="outline" size="sm" className="self-start" aria-pressed={isWrapped} onClick={() => setWrapped(!isWrapped)}>
        Wrap lines
      </Button>
      <CodeBlock code={code} language="js" wrap={isWrapped} className="rounded-lg border border-border p-3" />
    </>
  )
}

function TerminalOutput() {
  // The escape sequences are the usual terminal styles: 32 is green, 31 red, 2 faint and 1 bold,
  // and 0 ends the style before it. The first tick is therefore green and the text after it plain
  // again.
  const output = '\u001B[32m✓\u001B[0m upload.test.ts \u001B[2m(12 tests)\u001B[0m\n\u001B[31m✗\u001B[0m \u001B[1mretry.test.ts\u001B[0m'
  return <CodeBlock code={output} language="ansi" className="rounded-lg border border-border p-3" />
}

/**
 * The numbers in the @@ line have to fit the lines below. Three unchanged lines and one removed
 * make 4 on the old side, and three unchanged and two added make 5 on the new one.
 */
const patch = `diff --git a/src/retry.ts b/src/retry.ts
--- a/src/retry.ts
+++ b/src/retry.ts
@@ -1,4 +1,5 @@ export async function retry()
   for (let attempt = 0; ; attempt += 1) {
-    await wait(100)
+    // Longer each time
+    await wait(100 * 2 ** attempt)
     const answer = await run()
   }
`

function Patch() {
  return <PlainDiffBlock diff={patch} />
}
