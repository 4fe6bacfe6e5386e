// Which files get which icon, by the icon's name in the set. The build takes the drawings of the keys below, and no others.

/** By whole name, in lower case. */
export const iconsByName = {
  nodejs: 'package.json package-lock.json .nvmrc .node-version', npm: '.npmrc .npmignore', yarn: 'yarn.lock .yarnrc .yarnrc.yml',
  pnpm: 'pnpm-lock.yaml pnpm-workspace.yaml', bun: 'bun.lock bun.lockb bunfig.toml', deno: 'deno.json deno.jsonc deno.lock',
  git: '.gitignore .gitattributes .gitmodules .gitkeep', tsconfig: 'tsconfig.json tsconfig.base.json tsconfig.node.json',
  jsconfig: 'jsconfig.json', docker: '.dockerignore docker-compose.yml docker-compose.yaml compose.yml compose.yaml',
  readme: 'readme readme.md readme.txt', license: 'license license.md license.txt licence copying', changelog: 'changelog changelog.md',
  eslint: '.eslintrc .eslintrc.json .eslintrc.js .eslintrc.cjs eslint.config.js eslint.config.mjs eslint.config.ts',
  prettier: '.prettierrc .prettierrc.json .prettierignore prettier.config.js', editorconfig: '.editorconfig',
  vite: 'vite.config.ts vite.config.js vite.config.mts vite.config.mjs', vitest: 'vitest.config.ts vitest.config.js vitest.config.mts',
  playwright: 'playwright.config.ts playwright.config.js', tailwindcss: 'tailwind.config.js tailwind.config.ts tailwind.config.cjs',
  next: 'next.config.js next.config.mjs next.config.ts', webpack: 'webpack.config.js webpack.config.ts',
  jest: 'jest.config.js jest.config.ts',
  'go-mod': 'go.mod go.sum go.work', rust: 'cargo.toml', gemfile: 'gemfile', maven: 'pom.xml', gitlab: '.gitlab-ci.yml',
  'python-misc': 'requirements.txt pyproject.toml pipfile .python-version', gradle: 'build.gradle build.gradle.kts settings.gradle gradlew',
  lock: 'cargo.lock poetry.lock gemfile.lock composer.lock pubspec.lock uv.lock',
}

/** By the language that colours the file. Languages that serve many kinds of files, such as html and xml, go by extension. */
export const iconsByLanguage = {
  javascript: 'javascript', react: 'jsx', typescript: 'typescript', react_ts: 'tsx', css: 'css', sass: 'sass scss', less: 'less',
  stylus: 'stylus', json: 'json jsonc', yaml: 'yaml', toml: 'toml', settings: 'ini properties apacheconf', console: 'bash batch',
  python: 'python', ruby: 'ruby erb', php: 'php', java: 'java', kotlin: 'kotlin', scala: 'scala', groovy: 'groovy', c: 'c', cpp: 'cpp',
  'objective-c': 'objectivec', csharp: 'csharp', fsharp: 'fsharp', go: 'go', rust: 'rust', swift: 'swift', dart: 'dart', lua: 'lua',
  perl: 'perl', r: 'r', markdown: 'markdown', julia: 'julia', haskell: 'haskell', elixir: 'elixir', erlang: 'erlang', clojure: 'clojure',
  lisp: 'lisp', scheme: 'scheme', ocaml: 'ocaml', nim: 'nim', zig: 'zig', crystal: 'crystal', powershell: 'powershell', database: 'sql',
  graphql: 'graphql', solidity: 'solidity', assembly: 'nasm', nix: 'nix', terraform: 'hcl', tex: 'latex bibtex', vim: 'vim',
  makefile: 'makefile', cmake: 'cmake', diff: 'diff', prisma: 'prisma', proto: 'protobuf', webassembly: 'wasm', shader: 'glsl hlsl cg',
  nginx: 'nginx', docker: 'dockerfile', handlebars: 'handlebars', twig: 'twig', liquid: 'liquid', asciidoc: 'asciidoc',
}

/**
 * By what follows the last dot, in lower case and without the dot. `getFileIconId` asks this table
 * last, after whole names, its own patterns and the language: `yarn.lock` gets `yarn` by its name,
 * while `other.lock` ends up at `lock` here. Of `a.tar.gz` only `gz` is looked up. An ending
 * should stand under one icon only, since a lookup gives a single one. The key `excalidraw` has to
 * stay although a pattern in `getFileIconId` already answers for such files: it is the only key of
 * that name in these tables, and the keys decide which drawings are built.
 */
export const iconsByExtension = {
  html: 'html htm xhtml ejs cshtml jsp', vue: 'vue', svelte: 'svelte', astro: 'astro', svg: 'svg',
  xml: 'xml xsl xslt xsd plist rss atom xaml csproj',
  image: 'png jpg jpeg gif webp ico bmp avif heic heif tif tiff', audio: 'mp3 m4a aac wav flac ogg oga opus weba wma',
  video: 'mp4 m4v webm mov ogv mkv avi wmv', font: 'ttf otf woff woff2 eot', pdf: 'pdf', word: 'doc docx odt rtf',
  table: 'csv tsv xls xlsx ods', powerpoint: 'ppt pptx odp', zip: 'zip rar 7z gz tgz tar bz2 xz jar', exe: 'exe msi dll so dylib bin',
  database: 'db sqlite3 parquet', document: 'txt text rst org', log: 'log', lock: 'lock', key: 'pem key pub gpg', certificate: 'crt cer',
  drawio: 'drawio dio', excalidraw: 'excalidraw', mermaid: 'mmd mermaid', webassembly: 'wasm',
}

/**
 * What `getFileIconId` returns when no name, pattern, language or ending fits, as for a file
 * called `unknown`, which has no dot and so no ending to look up. It has to be a key of one of the
 * tables above, or the build would bring no drawing for it and the `use` element would point at
 * nothing. At present `iconsByExtension` has it, for `txt` and the like, so renaming that key
 * means changing this value too.
 */
export const defaultFileIcon = 'document'
