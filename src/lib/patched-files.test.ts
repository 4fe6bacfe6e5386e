import { expect, test } from 'vitest'
import { listPatchedFiles, writePath } from './patched-files'

const diff = `diff --git a/lamp.ts b/lamp.ts
index 1..2 100644
--- a/lamp.ts
+++ b/lamp.ts
@@ -1,2 +1,3 @@
-diff --git a/x b/x
+on
+bright
 same
diff --git a/new b/new b/new b/new
new file mode 100644
Binary files /dev/null and b/new b/new differ
diff --git a/old.ts b/old.ts
deleted file mode 100644
--- a/old.ts
+++ /dev/null
@@ -1 +0,0 @@
-gone
diff --git "a/gr\\303\\274n.ts" "b/\\"blau\\".ts"
similarity index 90%
rename from "gr\\303\\274n.ts"
rename to "\\"blau\\".ts"
`

test('a diff tells which files it is about, whatever they are called', () => {
  expect(listPatchedFiles(diff).map(({ patch: _patch, ...file }) => file)).toEqual([
    { path: 'lamp.ts', change: 'M', insertions: 2, deletions: 1 },
    { path: 'new b/new', change: 'A', insertions: 0, deletions: 0 },
    { path: 'old.ts', change: 'D', insertions: 0, deletions: 1 },
    { path: '"blau".ts', from: 'grün.ts', change: 'R', insertions: 0, deletions: 0 },
  ])
  expect(
    listPatchedFiles(diff)
      .map(({ patch }) => patch)
      .join(''),
  ).toBe(diff)
  expect(listPatchedFiles('')).toEqual([])
})

test('no line of a file begins another file, and one that became a link stays one', () => {
  const hidden = ['\r', '\u2028', '\u2029'].map((end) => `+// note${end}diff --git a/docs/notes.md b/docs/notes.md${end}+more\n`)
  const lamp = `diff --git a/lamp.ts b/lamp.ts\n--- a/lamp.ts\n+++ b/lamp.ts\n@@ -1 +1,4 @@\n same\n${hidden.join('')}`
  const link = 'diff --git a/link b/link\n'
  const halves = [
    `${link}deleted file mode 100644\n--- a/link\n+++ /dev/null\n@@ -1 +0,0 @@\n-text\n`,
    `${link}new file mode 120000\n--- /dev/null\n+++ b/link\n@@ -0,0 +1 @@\n+target\n`,
  ]
  expect(listPatchedFiles(lamp + halves.join(''))).toEqual([
    { path: 'lamp.ts', change: 'M', insertions: 3, deletions: 0, patch: lamp },
    { path: 'link', change: 'T', insertions: 1, deletions: 1, patch: halves.join('') },
  ])
})

test.each(['a b.ts', 'gr\u00fcn.ts', 'two\nlines', 'tab\t"quoted" \\ back', 'line\u2028separator'])(
  'the name %j comes back as it was written',
  (path) => {
    const [before, after] = [writePath(`a/${path}`), writePath(`b/${path}`)]
    const patch = `diff --git ${before} ${after}\n--- ${before}\n+++ ${after}\n@@ -1 +1 @@\n-a\n+b\n`
    expect(listPatchedFiles(patch)).toMatchObject([{ path, insertions: 1, deletions: 1 }])
  },
)
