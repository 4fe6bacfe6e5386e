import { expect, test } from 'vitest'
import { listPatchedFiles } from './patched-files'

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
